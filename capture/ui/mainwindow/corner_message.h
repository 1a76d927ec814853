#pragma once

#include <QLabel>
#include <QTimer>
#include <functional>

// A message that lies over the window until it is taken back, without stopping anybody's work.
class CornerMessage : public QLabel
{
    Q_OBJECT

public:
    // Where a message of that size belongs now. Windows and what they show change their size.
    using Place = std::function<QPoint(QSize message)>;

    CornerMessage(const char *name, const QString &style, Place place, QWidget *window);

    void Say(const QString &text,
             int iMilliseconds = 0); // 0: until the next; an empty text: nothing
    void PlaceAgain();

private:
    const Place m_place;
    QTimer m_timer;
};
