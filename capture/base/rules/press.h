#pragma once

#include "capture/base/rules/cut_page_rect.h"
#include "capture/base/rules/json_record.h"

// The size that a camera was asked for.
struct FrameSize
{
    int slot = 0, width = 0, height = 0;
};

// What the press of a capture button adds to its rule.
struct Press : JsonRecord
{
    int tileGroup = -1;                      // of the capture's tiles in their list
    bool forPageList = false;                // the list of pages, not that of single pictures
    bool hasThumbnail = false;               // the list shows the frame already
    int angle = 0;                           // by which the picture is turned, clockwise
    std::optional<FrameSize> size;           // none when it isn't known
    std::optional<CutPageRect> cutRectangle; // for CUT_FIXED
    QJsonObject settings;                    // those that all buttons share: see Section

    template <class Self, class Member>
    static void List(Self &self, Member &&member)
    {
        member("ModuleIdx", self.tileGroup);
        member("Multipage", self.forPageList);
        member("IsScaled", self.hasThumbnail);
        member("RotateAngle", self.angle);
        member("SetResolution", self.size);
        member("CutRect", self.cutRectangle);
        member("config", self.settings);
    }
};

inline void Read(const QJsonValue &stored, std::optional<FrameSize> &size)
{
    const QJsonArray values = stored.toArray();
    if (values.size() == 3)
        size = FrameSize{values[0].toInt(), values[1].toInt(), values[2].toInt()};
}
inline void Write(QJsonObject &object, const char *key, const std::optional<FrameSize> &size)
{
    if (size)
        object[QLatin1String(key)] = QJsonArray{size->slot, size->width, size->height};
}

inline void Read(const QJsonValue &stored, std::optional<CutPageRect> &rectangle)
{
    const QJsonArray values = stored.toArray();
    if (values.size() != 5)
        return;
    float v[5];
    for (int i = 0; i < 5; ++i) {
        if (!values[i].isDouble())
            return;
        v[i] = float(values[i].toDouble());
    }
    rectangle = CutPageRect{v[0], v[1], v[2], v[3], v[4]};
}
inline void Write(QJsonObject &object, const char *key, const std::optional<CutPageRect> &rectangle)
{
    if (rectangle)
        object[QLatin1String(key)] = QJsonArray{rectangle->x, rectangle->y, rectangle->width,
                                                rectangle->height, rectangle->angle};
}
