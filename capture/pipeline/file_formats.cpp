// Writes one finished picture, in any format.

#include "capture/pipeline/file_formats.h"

#include "capture/base/log.h"
#include "capture/base/working_folders.h"
#include "capture/base/ztool.h"
#include "capture/imaging/files/multi_page_tiff.h"
#include "capture/pipeline/multi_page_maker.h"
#include "capture/pipeline/ofd/ofd_document.h"
#include "capture/pipeline/pdf_writer.h"
#include "capture/pipeline/picture_files.h"
#include "common/safe_file.h"

#include <QFileInfo>
#include <QTemporaryDir>

namespace
{

bool WriteBytes(SafeFile &file, const QByteArray &bytes)
{
    return !bytes.isEmpty() && file.Write(bytes.constData(), static_cast<size_t>(bytes.size()));
}

bool WriteJpeg(SafeFile &file, const cv::Mat &picture, const WriteOptions &options)
{
    return WriteBytes(file, EncodeJpeg(picture, options.dpi.x, options.dpi.y, options.jpegQuality));
}

bool WriteBmp(SafeFile &file, const cv::Mat &picture, const WriteOptions &options)
{
    return WriteBytes(file, EncodeBmp(picture, options.dpi.x, options.dpi.y));
}

bool WritePng(SafeFile &file, const cv::Mat &picture, const WriteOptions &options)
{
    return WriteBytes(file, EncodePng(picture, options.dpi.x, options.dpi.y));
}

bool WriteTif(SafeFile &file, const cv::Mat &picture, const WriteOptions &options)
{
    const char *const path = file.TemporaryPath().c_str();
    CMultiPageTiff document;
    document.SetDPI(options.dpi.x, options.dpi.y);
    return document.Create(path, 1) && document.AppendingImage(path, picture, options.colorMode);
}

bool WritePdf(SafeFile &file, const cv::Mat &picture, const WriteOptions &options)
{
    constexpr int kDpi = 254;
    PdfWriter document(file);
    return document.AddJpeg(EncodeJpeg(picture, kDpi, kDpi, options.jpegQuality)) &&
           document.Finish();
}

bool WriteOfd(SafeFile &file, const cv::Mat &picture, const WriteOptions &options)
{
    // The document's maker takes picture files.
    const QTemporaryDir folder(ImageCacheDir() + "/page-XXXXXX");
    const QString page = folder.filePath("page.jpg");
    const QByteArray jpeg = EncodeJpeg(picture, options.dpi.x, options.dpi.y, options.jpegQuality);
    OFDDocument document;
    return !jpeg.isEmpty() && ZTool::WriteFile(page, jpeg) && document.AddPage(page) &&
           document.Save(QString::fromStdString(file.TemporaryPath()));
}

} // namespace

// By number, as the settings offer them; then what is only read.
const std::vector<FileFormat> &FileFormats()
{
    using F = FileFormat;
    constexpr int kPicture = F::OFFERED | F::IMPORTED | F::SHOWN | F::MERGED | F::CARD_SIDE |
                             F::READ | F::MARKED | F::SHOWN_IN_OFD;
    static const std::vector<FileFormat> formats = {
        {FORMAT_JPG, "jpg", FILE_JPEG, kPicture | F::READ_AT_ONCE | F::HAS_QUALITY, nullptr,
         WriteJpeg},
        {FORMAT_BMP, "bmp", FILE_BMP, kPicture | F::READ_AT_ONCE, nullptr, WriteBmp},
        {FORMAT_TIF, "tif", FILE_TIF, F::OFFERED | F::MERGED, "tif_document", WriteTif},
        {FORMAT_PDF, "pdf", FILE_PDF, F::OFFERED | F::SHOWN, "ocr_double_pdf", WritePdf},
        {FORMAT_PNG, "png", FILE_PNG, kPicture, nullptr, WritePng},
        {FORMAT_OFD, "ofd", FILE_UNKNOWN, 0, "ocr_double_pdf", WriteOfd},
        {-1, "jpeg", FILE_JPEG, F::IMPORTED | F::SHOWN | F::MERGED | F::MARKED | F::SHOWN_IN_OFD,
         nullptr, WriteJpeg},
        {-1, "gif", FILE_GIF, F::SHOWN | F::MERGED, nullptr, nullptr},
    };
    return formats;
}

const FileFormat *FormatOfNumber(int number)
{
    for (const FileFormat &format : FileFormats())
        if (format.number == number && number >= 0)
            return &format;
    return nullptr;
}

const FileFormat *FormatOfFile(const QString &path)
{
    const QString suffix = QFileInfo(path).suffix();
    for (const FileFormat &format : FileFormats())
        if (suffix.compare(QLatin1String(format.suffix), Qt::CaseInsensitive) == 0)
            return &format;
    return nullptr;
}

bool IsFileFor(FileFormat::Use use, const QString &path)
{
    const FileFormat *format = FormatOfFile(path);
    return format && format->Is(use);
}

QString PatternsFor(FileFormat::Use use)
{
    QStringList patterns;
    for (const FileFormat &format : FileFormats())
        if (format.Is(use))
            patterns.append(QString("*.") + format.suffix);
    return "(" + patterns.join(' ') + ")";
}

bool WritePicture(const cv::Mat &picture, const QString &path, const WriteOptions &options)
{
    const auto fail = [&path](const char *what) {
        LogError(QString("%1 %2%3").arg(what, path, SystemReason()), "WritePicture");
        return false;
    };
    errno = 0;
    const FileFormat *format = FormatOfFile(path);
    if (!format || !format->write)
        return fail("unknown file type:");
    SafeFile file(path.toUtf8().toStdString());
    if (!format->write(file, picture, options))
        return fail("can not write");

    // Marked before it gets its name: a full disk can't damage a picture that is already there.
    if (options.isMarked && format->Is(FileFormat::MARKED) &&
        !ZTool::MakeFileTamperProof(QString::fromStdString(file.TemporaryPath())))
        LogError(QString("not tamper-proof: %1%2").arg(path, SystemReason()));
    if (!file.Commit(SafeFile::Existing::Keep))
        return fail("can not finish");
    ZTool::Chmod(path);
    return true;
}
