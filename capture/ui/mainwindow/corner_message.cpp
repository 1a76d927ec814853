#include "capture/ui/mainwindow/corner_message.h"

CornerMessage::CornerMessage(const char *name, const QString &style, Place place, QWidget *window)
    : QLabel(window), m_place(std::move(place))
{
    setObjectName(name);
    if (!style.isEmpty())
        setStyleSheet(QString("#%1{%2}").arg(name, style));
    hide();
    m_timer.setSingleShot(true);
    connect(&m_timer, &QTimer::timeout, this, &QWidget::hide);
}

void CornerMessage::Say(const QString &text, int iMilliseconds)
{
    m_timer.stop();
    setVisible(!text.isEmpty());
    if (text.isEmpty())
        return;
    setText(text);
    PlaceAgain();
    raise();
    if (iMilliseconds > 0)
        m_timer.start(iMilliseconds);
}

void CornerMessage::PlaceAgain()
{
    if (isHidden())
        return;
    adjustSize();
    move(m_place(size()));
}
