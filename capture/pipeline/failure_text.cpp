#include "capture/pipeline/failure_text.h"

#include <QCoreApplication>
#include <QFileInfo>
#include <cerrno>
#include <opencv2/imgcodecs.hpp>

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

QString UnreadablePictureText(const QStringList &files)
{
    for (const QString &file : files)
        if (!cv::haveImageReader(file.toUtf8().toStdString()))
            return QCoreApplication::translate("FailureText", "This picture can't be read: %1")
                .arg(QFileInfo(file).fileName());
    return QString();
}
