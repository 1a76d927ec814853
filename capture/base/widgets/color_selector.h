#pragma once

#include <QColor>
#include <QString>
#include <QWidget>

// A patch of colour; a click opens the colour dialog.
class ColorSelector : public QWidget
{
    Q_OBJECT

public:
    explicit ColorSelector(QWidget *parent = nullptr);
    explicit ColorSelector(QColor color, QWidget *parent = nullptr);
    ~ColorSelector() override;

    // An invalid colour changes nothing.
    void SetColor(QColor color);
    // "#RRGGBBAA" or "#RRGGBB"; an unreadable text changes nothing, an empty one gives red.
    void SetColor(QString text);
    static QColor ParseColorString(QString text);

    QColor GetColor();
    unsigned int GetColorIntValue(); // 0xAARRGGBB
    QString GetColorString();        // "#RRGGBBAA"

    void SetDialogTitle(QString title);
    QString GetDialogTitle();

protected:
    void mousePressEvent(QMouseEvent *event) override;
    void paintEvent(QPaintEvent *event) override;

private:
    QColor m_color{Qt::red};
    QString m_strDialogTitle;
};
