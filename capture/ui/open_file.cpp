#include "capture/ui/open_file.h"

#include <QDesktopServices>
#include <QUrl>

bool OpenLocalFile(const QString &path)
{
    return QDesktopServices::openUrl(QUrl::fromLocalFile(path));
}
