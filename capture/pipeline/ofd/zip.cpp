#include "capture/pipeline/ofd/zip.h"

#include "common/safe_file.h"

#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <functional>
#include <private/qzipwriter_p.h>
#include <sys/stat.h>

namespace
{

constexpr auto kFileRights = QFileDevice::ReadOwner | QFileDevice::WriteOwner |
                             QFileDevice::ReadGroup | QFileDevice::ReadOther;
constexpr auto kFolderRights = kFileRights | QFileDevice::ExeGroup | QFileDevice::ExeOther;

// Folders need the right to be entered, and Qt's writer can't give it to their owner: whoever
// unpacks the archive would be locked out. The rights stand in the list at the archive's end.
bool LetOwnersEnterFolders(const QString &path)
{
    constexpr int kEndRecord = 22, kEntry = 46, kRights = 38;
    const auto number = [](const QByteArray &bytes, int at, int size) {
        quint32 value = 0;
        while (size-- > 0)
            value = value << 8 | static_cast<uchar>(bytes[at + size]);
        return value;
    };
    QFile file(path);
    if (!file.open(QIODevice::ReadWrite) || !file.seek(file.size() - kEndRecord))
        return false;
    const QByteArray end = file.read(kEndRecord);
    if (end.size() != kEndRecord || !end.startsWith("PK\5\6"))
        return false;
    qint64 at = number(end, 16, 4);
    for (quint32 left = number(end, 10, 2); left > 0; --left) {
        file.seek(at);
        const QByteArray entry = file.read(kEntry);
        if (entry.size() != kEntry)
            return false;
        const quint32 mode = number(entry, kRights + 2, 2);
        if (S_ISDIR(mode)) {
            file.seek(at + kRights + 2);
            file.putChar(static_cast<char>((mode | S_IXUSR) & 0xFF));
        }
        at += kEntry + number(entry, 28, 2) + number(entry, 30, 2) + number(entry, 32, 2);
    }
    return file.flush();
}

// The zip writer ignores what its device answers, so the device remembers it.
class ArchiveFile : public QFile
{
public:
    using QFile::QFile;
    bool IsWhole() const { return !m_failed; }

protected:
    qint64 writeData(const char *data, qint64 size) override
    {
        const qint64 written = QFile::writeData(data, size);
        m_failed |= written != size;
        return written;
    }

private:
    bool m_failed = false;
};

bool MakeArchive(const QString &path, const std::function<bool(QZipWriter &)> &fill)
{
    constexpr qint64 kLargest = 0xFFFFFFFF; // the writer knows no larger archives
    SafeFile archive(path.toUtf8().toStdString());
    ArchiveFile file(QString::fromStdString(archive.TemporaryPath()));
    if (!file.open(QIODevice::WriteOnly | QIODevice::Unbuffered))
        return false;
    QZipWriter writer(&file);
    const bool filled = fill(writer);
    writer.close(); // closes the file too
    return filled && file.IsWhole() && file.error() == QFileDevice::NoError &&
           file.size() <= kLargest && LetOwnersEnterFolders(file.fileName()) &&
           archive.Commit(SafeFile::Existing::Replace);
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
    // Packing JPEG and PNG again takes seconds and saves nothing.
    const bool packed = bytes.startsWith("\xFF\xD8") || bytes.startsWith("\x89PNG");
    writer.setCompressionPolicy(packed ? QZipWriter::NeverCompress : QZipWriter::AutoCompress);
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
