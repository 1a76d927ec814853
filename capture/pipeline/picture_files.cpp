#include "capture/pipeline/picture_files.h"

#include "capture/base/ztool.h"
#include "capture/imaging/jpeg_codec.h"
#include "capture/pipeline/multi_page_maker.h"
#include "capture/pipeline/pdf_writer.h"
#include "capture/pipeline/picture_conversion.h"

#include <QFile>
#include <QImageReader>
#include <QtEndian>
#include <cstdlib>

// Tells it by the file's beginning. Pictures with a colour table may have a transparent colour.
static bool MayBeTransparent(const QString &path)
{
    const QImage::Format format = QImageReader(path).imageFormat();
    return format == QImage::Format_Indexed8 ||
           (format != QImage::Format_Invalid &&
            QImage::toPixelFormat(format).alphaUsage() == QPixelFormat::UsesAlpha);
}

cv::Mat ReadColorPicture(const QString &path)
{
    const auto read = [&path] { return CFileIO().ReadImage(path.toUtf8().constData()); };
    const auto layOnWhite = [&path] { return ImageToColorMat(LoadUprightImage(path)); };
    // OpenCV shows the colours that nobody was meant to see: black as a rule.
    const bool isTransparent = MayBeTransparent(path);
    const cv::Mat picture = isTransparent ? layOnWhite() : read();
    if (!picture.empty())
        return picture;
    return isTransparent ? read() : layOnWhite();
}

static bool IsCutOffBmp(const QString &path)
{
    constexpr int kHeaderSize = 54, kInfoSize = 40, kPlain = 0, kPlainWithMasks = 3;
    QFile file(path);
    if (!file.open(QIODevice::ReadOnly))
        return false;
    const QByteArray header = file.read(kHeaderSize);
    const auto number = [&header](int at) { return qFromLittleEndian<qint32>(header.data() + at); };
    if (header.size() < kHeaderSize || !header.startsWith("BM") || number(14) < kInfoSize)
        return false;
    const int packing = number(30), bitsPerPixel = qFromLittleEndian<quint16>(header.data() + 28);
    if (packing != kPlain && packing != kPlainWithMasks)
        return false;
    const qint64 rowSize = (qint64(number(18)) * bitsPerPixel + 31) / 32 * 4;
    return file.size() < number(10) + rowSize * std::abs(qint64(number(22)));
}

bool IsCutOff(const QString &path)
{
    return IsCutOffJpeg(path.toUtf8().toStdString()) || IsCutOffBmp(path);
}

QByteArray EncodeJpeg(const cv::Mat &picture, int xDpi, int yDpi, int quality)
{
    unsigned char *buffer = nullptr;
    unsigned long size = 0;
    QByteArray jpeg;
    if (CSaveImageAsJPG().SaveImage(&buffer, &size, picture, xDpi, yDpi, quality))
        jpeg = QByteArray(reinterpret_cast<const char *>(buffer), static_cast<int>(size));
    free(buffer);
    return jpeg;
}

QByteArray JpegOfFile(const QString &path)
{
    constexpr int kDpi = 254, kQuality = 75;
    QByteArray bytes;
    if (CheckFileType(path) == FILE_JPEG && !IsStoredTurned(path) && ZTool::ReadFile(path, bytes) &&
        ReadJpegHeader(bytes).width > 0)
        return bytes;
    const cv::Mat picture = ReadColorPicture(path);
    return picture.empty() ? QByteArray() : EncodeJpeg(picture, kDpi, kDpi, kQuality);
}
