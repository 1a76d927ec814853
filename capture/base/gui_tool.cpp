#include "capture/base/gui_tool.h"

#include "capture/base/ztool.h"

#include <QCheckBox>
#include <QComboBox>
#include <QJsonArray>

namespace
{

// Two hexadecimal digits; -1 for anything else, also for what QString::toInt would let pass, such
// as "+F".
int HexPair(const QString &text, int position)
{
    int value = 0;
    for (int i = position; i < position + 2; ++i) {
        const ushort letter = text.at(i).unicode();
        if (letter >= '0' && letter <= '9')
            value = value * 16 + letter - '0';
        else if (letter >= 'a' && letter <= 'f')
            value = value * 16 + letter - 'a' + 10;
        else if (letter >= 'A' && letter <= 'F')
            value = value * 16 + letter - 'A' + 10;
        else
            return -1;
    }
    return value;
}

void EnableAndShow(QWidget *widget, const QJsonObject &description)
{
    widget->setEnabled(ZTool::GetIntValue(description, "enable", 1) != 0);
    widget->setVisible(ZTool::GetIntValue(description, "visible", 1) != 0);
}

} // namespace

ZQTGuiTool::ZQTGuiTool(QObject *parent) : QObject(parent) {}

QColor ZQTGuiTool::ParseColorString(QString text)
{
    if (text.isEmpty())
        return QColor();
    if (!text.startsWith('#')) {
        QColor named;
        named.setNamedColor(text);
        return named;
    }
    if (text.size() != 7 && text.size() != 9)
        return QColor();

    const int red = HexPair(text, 1);
    const int green = HexPair(text, 3);
    const int blue = HexPair(text, 5);
    const int alpha = text.size() == 9 ? HexPair(text, 7) : 255;
    if (red < 0 || green < 0 || blue < 0 || alpha < 0)
        return QColor();
    return QColor(red, green, blue, alpha);
}

QString ZQTGuiTool::ColorToString(QColor color, QString fallback)
{
    if (!color.isValid())
        return fallback;
    return QString::asprintf("#%02x%02x%02x%02x", color.red(), color.green(), color.blue(),
                             color.alpha());
}

void ZQTGuiTool::SetBackgroundColor(QWidget *widget, QColor color)
{
    if (!widget)
        return;
    QPalette palette = widget->palette();
    palette.setBrush(QPalette::Window, QBrush(color));
    widget->setAutoFillBackground(true);
    widget->setPalette(palette);
}

bool ZQTGuiTool::GetComboBoxItemData(QComboBox *box, int index, int &data)
{
    if (!box || index >= box->count())
        return false;
    bool isNumber = false;
    data = box->itemData(index).toInt(&isNumber);
    return isNumber;
}

bool ZQTGuiTool::SetComboBoxIndexByData(QComboBox *box, int data, int &index)
{
    if (!box)
        return false;
    for (int i = 0; i < box->count(); ++i) {
        int itemData = 0;
        if (GetComboBoxItemData(box, i, itemData) && itemData == data) {
            box->setCurrentIndex(i);
            index = i;
            return true;
        }
    }
    return false;
}

void ZQTGuiTool::InitComboBox(QComboBox *box, QJsonObject description)
{
    if (!box)
        return;
    box->clear();
    if (description.isEmpty())
        return;
    EnableAndShow(box, description);
    const QJsonArray items = description.value("items").toArray();
    for (const QJsonValue &value : items) {
        const QJsonObject item = value.toObject();
        const QString text = item.value("text").toString();
        const int data = ZTool::GetIntValue(item, "data", -1);
        if (!text.isEmpty() && data >= 0)
            box->addItem(text, data);
    }
}

void ZQTGuiTool::InitCheckBox(QCheckBox *box, QJsonObject description)
{
    if (!box)
        return;
    box->setText(description.value("text").toString());
    if (!description.isEmpty())
        EnableAndShow(box, description);
}

void ZQTGuiTool::InitWidget(QWidget *widget, QJsonObject description)
{
    if (widget && !description.isEmpty())
        EnableAndShow(widget, description);
}

QSize ZQTGuiTool::StringToSize(QString text)
{
    const QStringList parts = text.split(text.contains('*') ? '*' : 'x');
    if (parts.size() < 2)
        return QSize();
    return QSize(parts.at(0).toInt(), parts.at(1).toInt());
}

QPixmap ZQTGuiTool::Base64ToPixmap(const char *text)
{
    QPixmap pixmap;
    if (text)
        pixmap.loadFromData(QByteArray::fromBase64(text));
    return pixmap;
}
