#pragma once

#include <QObject>

class QComboBox;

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

// What a box needs to show its longest entry whole. The toolkit's own hint may lack a few pixels,
// as letters grow when they are fitted to the screen.
int WidthForEntries(const QComboBox &box);
