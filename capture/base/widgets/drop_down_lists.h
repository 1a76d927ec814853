#pragma once

#include <QObject>

// What the toolkit leaves undone around the open lists of combo boxes. One object watches all of an
// application.
class DropDownLists : public QObject
{
    Q_OBJECT

public:
    using QObject::QObject;

protected:
    bool eventFilter(QObject *watched, QEvent *event) override;
};
