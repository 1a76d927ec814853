#pragma once

#include <QColor>
#include <QJsonObject>
#include <QObject>
#include <QPixmap>
#include <QSize>
#include <QString>

class QCheckBox;
class QComboBox;
class QWidget;

// Small helpers around widgets and the texts that describe them. ParseColorString, ColorToString
// and StringToSize may be called from any thread, the others from the interface's thread alone.
class ZQTGuiTool : public QObject
{
    Q_OBJECT

public:
    explicit ZQTGuiTool(QObject *parent = nullptr);

    // "#RRGGBBAA", "#RRGGBB" or a colour name; anything else gives an invalid colour.
    static QColor ParseColorString(QString text);
    // "#rrggbbaa"; `fallback` for an invalid colour.
    static QString ColorToString(QColor color, QString fallback = QString());

    static void SetBackgroundColor(QWidget *widget, QColor color);

    // The integer stored with an item; false when there is no such item or it holds no integer.
    static bool GetComboBoxItemData(QComboBox *box, int index, int &data);
    // Selects the first item that carries `data` and tells its position.
    static bool SetComboBoxIndexByData(QComboBox *box, int data, int &index);

    // Set a widget up from {"enable", "visible", "text", "items": [{"text", "data"}]}.
    static void InitComboBox(QComboBox *box, QJsonObject description);
    static void InitCheckBox(QCheckBox *box, QJsonObject description);
    static void InitWidget(QWidget *widget, QJsonObject description);

    // "640*480" or "640x480"; the invalid size for a text without two parts.
    static QSize StringToSize(QString text);
    static QPixmap Base64ToPixmap(const char *text);
};
