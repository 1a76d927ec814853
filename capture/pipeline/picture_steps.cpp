#include "capture/pipeline/picture_steps.h"

#include "capture/base/log.h"
#include "capture/base/rules/capture_rule.h"
#include "capture/base/style.h"
#include "capture/imaging/basics/picture_tools.h"
#include "capture/imaging/cleaning/image_process.h"
#include "capture/pipeline/picture_conversion.h"

#include <opencv2/imgproc.hpp>

bool ReduceShadow(const cv::Mat &picture, cv::Mat &result, int colorMode, EPageType pageType)
{
    if (picture.empty()) {
        LogError("empty mat input.");
        return false;
    }
    if (colorMode < COLOR || colorMode > BLACK_AND_WHITE)
        return false;
    cv::Mat source = picture;
    return CImageProcess().GrayStretchEx(source, result, 200, 255, 90, pageType);
}

bool TurnPicture(const cv::Mat &picture, cv::Mat &result, int angle)
{
    static const std::pair<int, int> turns[] = {{90, cv::ROTATE_90_CLOCKWISE},
                                                {180, cv::ROTATE_180},
                                                {270, cv::ROTATE_90_COUNTERCLOCKWISE}};
    for (const auto &[degrees, code] : turns) {
        if (degrees != angle || picture.empty())
            continue;
        cv::Mat turned; // never the caller's pixels
        cv::rotate(picture, turned, code);
        result = turned;
        return true;
    }
    return false;
}

void MakeOwn(cv::Mat &picture)
{
    const bool alone = picture.u && CV_XADD(&picture.u->refcount, 0) == 1;
    if (!alone)
        picture = picture.clone();
}

bool ResizePicture(const cv::Mat &picture, cv::Mat &result, float factor)
{
    const bool unchanged = factor > 0.999f && factor < 1.001f;
    if (picture.empty() || !(factor > 0) || unchanged)
        return false;
    result = Shrink(picture, factor);
    return true;
}

bool MakeThumbnail(const QString &path, QPixmap &result, QSize size)
{
    const QImage picture = LoadUprightImage(path);
    if (picture.isNull())
        return false;
    result =
        QPixmap::fromImage(picture.scaled(size, Qt::KeepAspectRatio, Qt::SmoothTransformation));
    return true;
}

bool MakeThumbnail(const cv::Mat &picture, QPixmap &result, QSize room)
{
    const QSize size =
        QSize(picture.cols, picture.rows).scaled(room, Qt::KeepAspectRatio).expandedTo({1, 1});
    cv::Mat small = picture;
    // Few of the picture's pixels are looked at, but enough that text doesn't fall apart.
    constexpr int kSamples = 4;
    if (picture.cols > kSamples * size.width() && picture.rows > kSamples * size.height())
        cv::resize(picture, small, {kSamples * size.width(), kSamples * size.height()}, 0, 0,
                   cv::INTER_NEAREST);
    if (!small.empty() && !room.isEmpty()) {
        cv::Mat scaled;
        cv::resize(small, scaled, {size.width(), size.height()}, 0, 0,
                   small.cols > size.width() ? cv::INTER_AREA : cv::INTER_NEAREST);
        if (ToPixmap(scaled, result))
            return true;
    }
    LogError("ScaleImage failed");
    return false;
}

QPixmap SymbolTile(const QString &name, QSize size)
{
    const QPixmap picture(SkinPicture(name));
    return picture.isNull() ? picture
                            : picture.scaled(size, Qt::KeepAspectRatio, Qt::SmoothTransformation);
}

QPixmap BadPictureTile(QSize size)
{
    return SymbolTile("bad-image", size);
}

bool ToImage(const cv::Mat &matrix, QImage &picture)
{
    if (MatToImage(matrix, picture) == Conversion::Done)
        return true;
    LogError(QString("cv::Mat image type not handled in switch: %1").arg(matrix.type()));
    return false;
}

bool ToMat(const QImage &picture, cv::Mat &matrix)
{
    if (ImageToMat(picture, matrix) == Conversion::Done)
        return true;
    LogError(QString("QImage format not handled in switch:%1").arg(picture.format()));
    return false;
}

bool ToPixmap(const cv::Mat &matrix, QPixmap &pixmap)
{
    QImage picture;
    if (matrix.type() == CV_8UC3 && !matrix.empty()) {
        // The format that pixmaps have inside: the preview comes through here with every frame.
        picture = QImage(matrix.cols, matrix.rows, QImage::Format_RGB32);
        cv::cvtColor(matrix, PixelsOf(picture, CV_8UC4), cv::COLOR_BGR2BGRA);
    } else {
        if (!ToImage(matrix, picture))
            return false;
        picture = picture.copy();
    }
    pixmap = QPixmap::fromImage(std::move(picture));
    return !pixmap.isNull();
}
