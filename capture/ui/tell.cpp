#include "capture/ui/tell.h"

#include "capture/base/app_log.h"

#include <QApplication>

void Tell(QWidget *window, const QString &title, const QString &text, QMessageBox::Icon icon)
{
    v4Log(text, "Tell", 0);
    if (!QApplication::activeModalWidget())
        QMessageBox(icon, title, text, QMessageBox::Ok, window).exec();
}
