#include "capture/pipeline/failure_text.h"

#include <QCoreApplication>
#include <cerrno>

QString FailureText(int error)
{
    switch (error) {
    case ENOSPC:
    case EDQUOT: // the user's share of it
    case EFBIG:
        return QCoreApplication::translate("FailureText", "The disk is full");
    case EACCES:
    case EPERM:
    case EROFS:
        return QCoreApplication::translate("FailureText", "The folder is write-protected");
    default:
        return QString();
    }
}
