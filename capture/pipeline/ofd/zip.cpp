#include "capture/pipeline/ofd/zip.h"

#include "common/safe_file.h"

#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <functional>
#include <private/qzipwriter_p.h>

namespace
{

// Folders need the right to be entered: the writer's own default locks them for everybody but root.
constexpr auto kFolderRights =
    QFileDevice::ReadOwner | QFileDevice::WriteOwner | QFileDevice::ExeOwner |
    QFileDevice::ReadGroup | QFileDevice::ExeGroup | QFileDevice::ReadOther | QFileDevice::ExeOther;
constexpr auto kFileRights = QFileDevice::ReadOwner | QFileDevice::WriteOwner |
                             QFileDevice::ReadGroup | QFileDevice::ReadOther;

// The zip writer ignores errors of the file below it, so that one is asked here.
bool MakeArchive(const QString &path, const std::function<bool(QZipWriter &)> &fill)
{
    constexpr qint64 kLargest = 0xFFFFFFFF; // the writer knows no larger archives
    SafeFile archive(path.toUtf8().toStdString());
    QFile file(QString::fromStdString(archive.TemporaryPath()));
    if (!file.open(QIODevice::WriteOnly))
        return false;
    bool filled;
    {
        QZipWriter writer(&file);
        filled = fill(writer);
        writer.close();
    }
    const qint64 size = file.pos();
    const bool flushed = file.flush() && file.error() == QFileDevice::NoError;
    file.close();
    return filled && flushed && file.error() == QFileDevice::NoError && file.size() == size &&
           size <= kLargest && archive.Commit(SafeFile::Existing::Replace);
}

} // namespace

bool Zip::ReadFile(QString path, QByteArray &bytes)
{
    QFile file(path);
    if (!file.open(QIODevice::ReadOnly))
        return false;
    bytes = file.readAll();
    return file.error() == QFileDevice::NoError;
}

bool Zip::CompressFile(QString file, QZipWriter &writer, QString prefix)
{
    QByteArray bytes;
    if (!ReadFile(file, bytes))
        return false;
    writer.setCreationPermissions(kFileRights);
    writer.addFile(prefix + QFileInfo(file).fileName(), bytes);
    return writer.status() == QZipWriter::NoError;
}

bool Zip::CompressFile(QStringList files, QString archive, QString prefix)
{
    return !files.isEmpty() && MakeArchive(archive, [&](QZipWriter &writer) {
        for (const QString &file : files)
            if (!CompressFile(file, writer, prefix))
                return false;
        return true;
    });
}

bool Zip::CompressFile(QString file, QString archive, QString prefix)
{
    return CompressFile(QStringList(file), archive, prefix);
}

bool Zip::CompressFolder(QString folder, QZipWriter &writer, QString prefix)
{
    if (!QFileInfo(folder).isDir() || !writer.isWritable() ||
        writer.status() != QZipWriter::NoError)
        return false;
    if (!prefix.isEmpty()) {
        writer.setCreationPermissions(kFolderRights);
        writer.addDirectory(prefix);
    }
    const QFileInfoList entries = QDir(folder).entryInfoList(
        QDir::Files | QDir::Dirs | QDir::Hidden | QDir::NoDotAndDotDot, QDir::Name);
    for (const QFileInfo &entry : entries) {
        const QString path = entry.absoluteFilePath();
        const bool added = entry.isDir()
                               ? CompressFolder(path, writer, prefix + entry.fileName() + "/")
                               : CompressFile(path, writer, prefix);
        if (!added)
            return false;
    }
    return writer.status() == QZipWriter::NoError;
}

bool Zip::CompressFolder(QString folder, QString archive, QString prefix)
{
    return MakeArchive(archive,
                       [&](QZipWriter &writer) { return CompressFolder(folder, writer, prefix); });
}
