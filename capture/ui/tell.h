#pragma once

#include <QMessageBox>

// Tells the operator something in a message box over the window. Messages never pile up: while
// another dialog is open, the text goes to the log alone.
void Tell(QWidget *window, const QString &title, const QString &text,
          QMessageBox::Icon icon = QMessageBox::Information);

// What was lost is told also when another dialog is open: as soon as that has closed. The keys that
// capture don't close these messages: who lays down page after page looks at the desk, and would
// press them away unread. One message stands for all pages that are lost until it is closed.
void TellLostPages(QWidget *window, const QString &title, const QString &text);
void TellLoss(QWidget *window, const QString &title, const QString &text); // a document, a camera

// Whom a message box is to lie over: a window that nobody sees yet has no place, and the box is
// centred on the screen without one.
QWidget *VisibleOrNone(QWidget *window);
