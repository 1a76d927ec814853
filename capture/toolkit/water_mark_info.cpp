#include "capture/toolkit/water_mark_info.h"

#include "capture/base/gui_tool.h"
#include "capture/pipeline/mat_pro.h"
#include "capture/pipeline/picture_conversion.h"

#include <QDateTime>
#include <QDebug>
#include <QFontMetrics>
#include <QPainter>
#include <cstdlib>

namespace
{

QString WithLineBreaks(QString text)
{
    return text.replace("\r\n", "\n").replace("\\n", "\n");
}

} // namespace

void CWaterMarkInfo::GetWaterMarkInfo(const rapidjson::Value &description)
{
    m_bValid = description.IsObject();
    if (!m_bValid)
        return;
    const auto text = [&description](const char *key, const QString &otherwise) {
        const auto member = description.FindMember(key);
        const bool given = member != description.MemberEnd() && member->value.IsString();
        return given ? QString::fromUtf8(member->value.GetString()) : otherwise;
    };
    const auto number = [&text](const char *key, int otherwise) {
        const QString digits = text(key, QString());
        return digits.isNull() ? otherwise
                               : static_cast<int>(strtol(digits.toUtf8().constData(), nullptr, 10));
    };
    m_iPos = CorrectIntValue(number("pos", 4), 0, 4, 4);
    m_strContent = text("content", QString());
    m_iTransparency = CorrectIntValue(number("transparency", 128), 0, 255, 128);
    m_iFontSize = CorrectIntValue(number("fontsize", 32), 1, 3000, 32);
    m_strFont = text("font", "Microsoft YaHei");
    const QString color = text("color", QString());
    m_color =
        color.isNull() ? QColor(0, 0, 255, m_iTransparency) : ZQTGuiTool::ParseColorString(color);
    m_iAngle = number("angle", 0);
}

QRect CWaterMarkInfo::GetRectByPos(int width, int height, QFont font, QString text, int position)
{
    const QFontMetrics metrics(font);
    const QStringList lines = WithLineBreaks(text).split('\n');
    int widest = 0;
    for (const QString &line : lines)
        widest = std::max(widest, metrics.horizontalAdvance(line));
    const int w = std::min(widest, static_cast<int>(0.95 * width));
    const int h = std::min(static_cast<int>(0.95 * height), lines.size() * metrics.height());

    const int marginX = width / 30, marginY = height / 30;
    const int right = width - w - marginX, bottom = height - marginY - h;
    switch (position) {
    case 0:
        return {marginX, marginY, w, h};
    case 1:
        return {right, marginY, w, h};
    case 2:
        return {marginX, bottom, w, h};
    case 3:
        return {right, bottom, w, h};
    case 4:
        return {(width - w) / 2, (height + h) / 2 - h, w, h};
    default:
        return {0, -h, w, h};
    }
}

void CWaterMarkInfo::AddWaterMark(cv::Mat &picture)
{
    cv::Mat marked = picture.clone();
    QImage image; // looks into the clone, but for colour pictures
    if (!m_bValid || !Mat2QImage(marked, image))
        return;
    const QString text = WithLineBreaks(
        m_strContent.isEmpty() ? QDateTime::currentDateTime().toString(" yyyy-MM-dd hh:mm:ss")
                               : m_strContent);
    const QFont font(m_strFont, m_iFontSize);
    QRect place = GetRectByPos(image.width(), image.height(), font, text, m_iPos);
    {
        QPainter painter(&image);
        painter.setFont(font);
        painter.setPen(m_color);
        if (m_iAngle % 360 != 0) {
            painter.translate((place.left() + place.right()) / 2,
                              (place.top() + place.bottom()) / 2);
            painter.rotate(-m_iAngle);
            painter.translate(-(place.width() / 2), -(place.height() / 2));
            place.moveTo(0, 0);
        }
        painter.drawText(place, Qt::AlignLeft | Qt::AlignVCenter, text);
    }
    if (marked.channels() != 3 || QImage2Mat(image, marked))
        picture = marked;
}

bool CWaterMarkInfo::Mat2QImage(cv::Mat &picture, QImage &image)
{
    if (picture.empty())
        return false;
    if (MatToImage(picture, image) == Conversion::Done)
        return true;
    qWarning() << "Pelt::cvMatToQImage() - cv::Mat image type not handled in switch:"
               << picture.type();
    return false;
}

bool CWaterMarkInfo::QImage2Mat(QImage &image, cv::Mat &picture)
{
    if (ImageToMat(image, picture) == Conversion::Done)
        return true;
    qWarning() << "Pelt::QImageToCvMat() - QImage format not handled in switch:" << image.format();
    return false;
}

int CWaterMarkInfo::CorrectIntValue(int value, int minimum, int maximum, int fallback)
{
    return CMatPro::CorrectIntValue(value, minimum, maximum, fallback);
}
