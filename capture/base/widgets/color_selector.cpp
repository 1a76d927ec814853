#include "capture/base/widgets/color_selector.h"

#include "capture/base/gui_tool.h"

#include <QColorDialog>
#include <QPainter>

ColorSelector::ColorSelector(QWidget *parent) : ColorSelector(QColor(Qt::red), parent) {}

ColorSelector::ColorSelector(QColor color, QWidget *parent)
    : QWidget(parent), m_color(color), m_strDialogTitle(tr("Select Color"))
{
    setCursor(Qt::PointingHandCursor);
}

ColorSelector::~ColorSelector() = default;

void ColorSelector::SetColor(QColor color)
{
    if (color.isValid())
        m_color = color;
    update();
}

void ColorSelector::SetColor(QString text)
{
    const QColor color = ParseColorString(text);
    if (color.isValid())
        m_color = color;
    else if (text.isEmpty() || !m_color.isValid())
        m_color = Qt::red;
    update();
}

QColor ColorSelector::ParseColorString(QString text)
{
    return text.startsWith('#') ? ZQTGuiTool::ParseColorString(text) : QColor();
}

QColor ColorSelector::GetColor()
{
    return m_color;
}

unsigned int ColorSelector::GetColorIntValue()
{
    return m_color.rgba();
}

QString ColorSelector::GetColorString()
{
    return ZQTGuiTool::ColorToString(m_color).toUpper();
}

void ColorSelector::SetDialogTitle(QString title)
{
    m_strDialogTitle = title;
}

QString ColorSelector::GetDialogTitle()
{
    return m_strDialogTitle;
}

void ColorSelector::mousePressEvent(QMouseEvent *event)
{
    SetColor(
        QColorDialog::getColor(m_color, this, m_strDialogTitle, QColorDialog::ShowAlphaChannel));
    QWidget::mousePressEvent(event);
}

void ColorSelector::paintEvent(QPaintEvent *event)
{
    QPainter painter(this);
    painter.fillRect(rect(), m_color);
    painter.setPen(m_color.darker(200));
    painter.drawRect(rect().adjusted(0, 0, -1, -1));
    QWidget::paintEvent(event);
}
