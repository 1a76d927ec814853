// Writes one finished picture.

#include "capture/base/app_log.h"
#include "capture/base/settings.h"
#include "capture/base/ztool.h"
#include "capture/imaging/file_io.h"
#include "capture/imaging/multi_page_tiff.h"
#include "capture/pipeline/imagepro.h"
#include "capture/pipeline/multi_page_maker.h"
#include "capture/pipeline/ofd/ofd_document.h"
#include "capture/pipeline/pdf_writer.h"
#include "capture/pipeline/picture_files.h"
#include "common/safe_file.h"

#include <QBuffer>
#include <QFileInfo>
#include <QTemporaryDir>

namespace
{

bool WriteBytes(SafeFile &file, const QByteArray &bytes)
{
    return !bytes.isEmpty() && file.Write(bytes.constData(), static_cast<size_t>(bytes.size()));
}

bool WriteJpeg(SafeFile &file, const cv::Mat &picture, int quality, const QString &path)
{
    if (WriteBytes(file, EncodeJpeg(picture, g_iXdpi, g_iYdpi, quality)))
        return true;
    v4Log(QString("Error: FileType:%1, quality:%2, file:%3")
              .arg(QString::number(FILE_JPEG), QString::number(quality), path),
          __FUNCTION__, __LINE__);
    return false;
}

bool WriteBmpOrPng(SafeFile &file, cv::Mat &picture, const QString &path)
{
    if (CFileIO().WriteImage(file.TemporaryPath().c_str(), picture))
        return true;
    v4Log(QString("Write Image failed, empty:%1, file:%2")
              .arg(QString::number(picture.empty()), path),
          __FUNCTION__, __LINE__);

    QImage image;
    if (!CSingleImageProThread::Mat2QImage(picture, image)) {
        v4Log("Mat to QImage Error", __FUNCTION__, __LINE__);
        return false;
    }
    QBuffer encoded;
    return image.save(&encoded, QFileInfo(path).suffix().toUtf8().constData()) &&
           WriteBytes(file, encoded.data());
}

bool WriteTif(const SafeFile &file, const cv::Mat &picture, int colorMode)
{
    const char *const path = file.TemporaryPath().c_str();
    CMultiPageTiff document;
    document.SetDPI(g_iXdpi, g_iYdpi);
    if (!document.Create(path, 1)) {
        v4Log("TIF create failed.", __FUNCTION__, __LINE__);
        return false;
    }
    if (!document.AppendingImage(path, picture, colorMode)) {
        v4Log("append tif document failed.", __FUNCTION__, __LINE__);
        return false;
    }
    return true;
}

bool WritePdf(SafeFile &file, const cv::Mat &picture, int quality)
{
    constexpr int kDpi = 254;
    PdfWriter document(file);
    if (document.AddJpeg(EncodeJpeg(picture, kDpi, kDpi, quality)) && document.Finish())
        return true;
    v4Log("Failed: tif/pdf, error:1", __FUNCTION__, __LINE__);
    return false;
}

bool WriteOfd(const SafeFile &file, const cv::Mat &picture, int quality)
{
    // The document's maker takes picture files.
    const QTemporaryDir folder(ImageCacheDir() + "/page-XXXXXX");
    const QString page = folder.filePath("page.jpg");
    const QByteArray jpeg = EncodeJpeg(picture, g_iXdpi, g_iYdpi, quality);
    OFDDocument document;
    if (!jpeg.isEmpty() && ZTool::WriteFile(page, jpeg) && document.AddPage(page) &&
        document.Save(QString::fromStdString(file.TemporaryPath())))
        return true;
    v4Log("Save ofd document failed.", __FUNCTION__, __LINE__);
    return false;
}

} // namespace

bool CSingleImageProThread::SaveImage(cv::Mat &picture, QString path, int colorMode,
                                      bool tamperProof)
{
    const int type = CheckFileType(path);
    SafeFile file(path.toUtf8().toStdString());
    bool written = false;
    switch (type) {
    case FILE_JPEG:
        written = WriteJpeg(file, picture, m_iJpgQuality, path);
        break;
    case FILE_BMP:
    case FILE_PNG:
        written = WriteBmpOrPng(file, picture, path);
        break;
    case FILE_TIF:
        written = WriteTif(file, picture, colorMode);
        break;
    case FILE_PDF:
        written = WritePdf(file, picture, m_iJpgQuality);
        break;
    case FILE_UNKNOWN:
        if (path.endsWith(".ofd", Qt::CaseInsensitive)) { // which has no code of its own
            written = WriteOfd(file, picture, m_iJpgQuality);
            break;
        }
        v4Log(QString("Error: unknown file type, file:%1").arg(path), __FUNCTION__, __LINE__);
        break;
    default:
        v4Log(QString("Unknown file type:%1").arg(type), __FUNCTION__, __LINE__);
    }
    if (!written)
        return false;

    // Marked before it gets its name: a full disk can't damage a picture that is already there.
    const bool canBeMarked = type == FILE_JPEG || type == FILE_BMP || type == FILE_PNG;
    if (tamperProof && canBeMarked &&
        !ZTool::MakeFileTamperProof(QString::fromStdString(file.TemporaryPath())))
        v4Log(QString("Error: not tamper-proof: %1").arg(path), __FUNCTION__, __LINE__);
    if (!file.Commit(SafeFile::Existing::Keep)) {
        v4Log(QString("Error: can not finish %1").arg(path), __FUNCTION__, __LINE__);
        return false;
    }
    ZTool::Chmod(path);
    return true;
}
