#pragma once

#include <QMessageBox>

// Tells the operator something in a message box over the window. Messages never pile up: while
// another dialog is open, the text goes to the log alone.
void Tell(QWidget *window, const QString &title, const QString &text,
          QMessageBox::Icon icon = QMessageBox::Information);

// Whom a message box is to lie over: a window that nobody sees yet has no place, and the box is
// centred on the screen without one.
QWidget *VisibleOrNone(QWidget *window);
