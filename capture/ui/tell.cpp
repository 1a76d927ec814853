#include "capture/ui/tell.h"

#include "capture/base/log.h"

#include <QApplication>

QWidget *VisibleOrNone(QWidget *window)
{
    return window && window->isVisible() ? window : nullptr;
}

void Tell(QWidget *window, const QString &title, const QString &text, QMessageBox::Icon icon)
{
    LogNote(text);
    if (!QApplication::activeModalWidget())
        QMessageBox(icon, title, text, QMessageBox::Ok, VisibleOrNone(window)).exec();
}
