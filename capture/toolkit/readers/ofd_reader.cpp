#include "capture/toolkit/readers/ofd_reader.h"

#include "capture/base/working_folders.h"
#include "capture/base/ztool.h"

#include <QFile>
#include <QRegularExpression>
#include <private/qzipreader_p.h>

int COfdDocument::Init()
{
    m_valid = true;
    return 0;
}

int COfdDocument::Open(QString path)
{
    constexpr int kNotReadable = -6097;
    constexpr qint64 kLargestPicture = 256 << 20, kLargestPackage = qint64(4) << 30;
    Close();
    if (!QFile::exists(path) || AppTempDir().isEmpty())
        return kNotReadable;
    auto folder = std::make_unique<QTemporaryDir>(ImageCacheDir() + "/ofd-XXXXXX");
    QZipReader package(path);

    // Packages come from anywhere: nothing but page pictures is taken out, under names made here.
    static const QRegularExpression picture("^Doc_0/Res/(Image_\\d{1,10}\\.jpg)$");
    int count = 0;
    qint64 total = 0;
    for (const QZipReader::FileInfo &entry : package.fileInfoList()) {
        const QRegularExpressionMatch match = picture.match(entry.filePath);
        if (!entry.isFile || !match.hasMatch())
            continue;
        total += entry.size;
        const QByteArray bytes =
            entry.size > 0 && entry.size <= kLargestPicture && total <= kLargestPackage
                ? package.fileData(entry.filePath)
                : QByteArray();
        if (bytes.isEmpty() || bytes.size() != entry.size ||
            !ZTool::WriteFile(folder->filePath(match.captured(1)), bytes))
            return kNotReadable;
        ++count;
    }
    if (count == 0)
        return kNotReadable;
    m_pictures = std::move(folder);
    m_pageCount = count;
    return 0;
}

void COfdDocument::Close()
{
    m_pictures.reset();
    m_pageCount = 0;
}

QPixmap COfdDocument::GetPixmap(int page)
{
    // Each page takes four numbers in the package; its picture has the last one.
    return m_pictures ? QPixmap(m_pictures->filePath(QString("Image_%1.jpg").arg(4 * (page + 1))))
                      : QPixmap();
}
