#include "capture/base/gui_tool.h"

#include <QBuffer>
#include <QCheckBox>
#include <QComboBox>
#include <QJsonArray>
#include <gtest/gtest.h>

namespace
{

TEST(ZQTGuiToolTest, ReadsColours)
{
    const struct
    {
        const char *text;
        QColor color;
    } cases[] = {{"#FF00007F", QColor(255, 0, 0, 127)},
                 {"#00ff00", QColor(0, 255, 0)},
                 {"#00000000", QColor(0, 0, 0, 0)},
                 {"red", QColor(255, 0, 0)},
                 {"", QColor()},
                 {"#12345", QColor()},
                 {"#12G456", QColor()},
                 {"no colour", QColor()}};
    for (const auto &one : cases)
        EXPECT_EQ(ZQTGuiTool::ParseColorString(one.text), one.color) << one.text;
    EXPECT_EQ(ZQTGuiTool::ColorToString(QColor(Qt::white), "none"), "#ffffffff");
    EXPECT_EQ(ZQTGuiTool::ColorToString(QColor(), "none"), "none");
}

TEST(ZQTGuiToolTest, ReadsSizes)
{
    const struct
    {
        const char *text;
        QSize size;
    } cases[] = {{"640*480", {640, 480}},   {"640x480", {640, 480}}, {"640X480", {-1, -1}},
                 {"640*480*3", {640, 480}}, {"abc*def", {0, 0}},     {"", {-1, -1}}};
    for (const auto &one : cases)
        EXPECT_EQ(ZQTGuiTool::StringToSize(one.text), one.size) << one.text;
}

TEST(ZQTGuiToolTest, FillsAComboBoxFromItsDescription)
{
    const QJsonArray items{QJsonObject{{"text", "first"}, {"data", 0}},
                           QJsonObject{{"text", "negative"}, {"data", -1}},
                           QJsonObject{{"text", "without"}},
                           QJsonObject{{"data", 3}},
                           QJsonObject{{"text", "digits"}, {"data", "7"}},
                           5};
    QComboBox box;
    box.addItem("old");
    ZQTGuiTool::InitComboBox(&box, {{"items", items}, {"enable", 0}, {"visible", false}});
    EXPECT_EQ(box.count(), 2);
    EXPECT_FALSE(box.isEnabled());
    EXPECT_TRUE(box.isHidden());

    int index = -1;
    EXPECT_TRUE(ZQTGuiTool::SetComboBoxIndexByData(&box, 7, index));
    EXPECT_EQ(index, 1);
    EXPECT_EQ(box.currentText(), "digits");
    EXPECT_FALSE(ZQTGuiTool::SetComboBoxIndexByData(&box, 8, index));
    EXPECT_EQ(box.currentIndex(), 1);

    int data = -5;
    EXPECT_FALSE(ZQTGuiTool::GetComboBoxItemData(&box, 2, data));
    EXPECT_EQ(data, -5);
    ZQTGuiTool::InitComboBox(&box, {});
    EXPECT_EQ(box.count(), 0);
}

TEST(ZQTGuiToolTest, LoadsPicturesFromText)
{
    QImage image(7, 5, QImage::Format_RGB32);
    image.fill(Qt::blue);
    QBuffer buffer;
    buffer.open(QIODevice::WriteOnly);
    image.save(&buffer, "PNG");
    EXPECT_EQ(ZQTGuiTool::Base64ToPixmap(buffer.data().toBase64()).size(), QSize(7, 5));
    EXPECT_TRUE(ZQTGuiTool::Base64ToPixmap("bm8gcGljdHVyZQ==").isNull());
    EXPECT_TRUE(ZQTGuiTool::Base64ToPixmap(nullptr).isNull());
}

} // namespace
