// What the worker does with single pictures: cutting, cleaning, turning, thumbnails, conversions.

#include "capture/base/app_log.h"
#include "capture/base/settings.h"
#include "capture/imaging/cut_page.h"
#include "capture/imaging/dewarp_image.h"
#include "capture/imaging/image_process.h"
#include "capture/pipeline/barcode_texts.h"
#include "capture/pipeline/capture_order.h"
#include "capture/pipeline/imagepro.h"
#include "capture/pipeline/mat_pro.h"
#include "capture/pipeline/picture_conversion.h"

#include <opencv2/imgproc.hpp>

namespace
{

// How the page is looked for, everywhere in the application.
constexpr double kThresholdFactor = 8.0;
constexpr int kMedianSize = 9;
constexpr int kKernelSize = 3;
constexpr float kScale = 0.2f;
constexpr float kMinAreaRatio = 0.005f;

cv::Mat CutUpright(const cv::Mat &frame, int padding)
{
    cv::Mat page;
    const bool found = CCutPage().CutPage(frame, page, kThresholdFactor, kMedianSize, kKernelSize,
                                          kScale, padding, kMinAreaRatio);
    return found ? page : cv::Mat();
}

cv::Mat CutWithPerspective(const cv::Mat &frame, int padding)
{
    CCutPage cutter;
    cv::RotatedRect rect;
    if (!cutter.GetCutRect(frame, rect, kThresholdFactor, kMedianSize, kKernelSize, kScale,
                           kMinAreaRatio))
        return {};
    cv::Size size;
    const cv::Mat transform = cutter.GetCutPerspectiveTransform(
        frame, rect, size, kThresholdFactor, kMedianSize, kKernelSize, padding, kScale);
    cv::Mat page;
    if (!transform.empty() && !size.empty())
        cv::warpPerspective(frame, page, transform, size, cv::INTER_LINEAR);
    return page;
}

bool CutFixedRect(const cv::Mat &frame, const std::optional<CutPageRect> &rect, cv::Mat &page)
{
    if (!rect)
        return false;
    page = CCutPage().GetSubImage(
        frame, cv::RotatedRect({rect->x + rect->width / 2, rect->y + rect->height / 2},
                               {rect->width, rect->height}, rect->angle));
    return !page.empty();
}

bool FlattenBook(const cv::Mat &frame, std::vector<cv::Mat> &pictures, int flags, int pageEdge)
{
    const bool removeBackground = flags & 1, split = flags & 2, binarize = flags & 4;
    pagecam::CDewarpImage dewarper;
    if (split)
        return dewarper.DewarpImage(frame, pictures, pageEdge, removeBackground, binarize);
    cv::Mat page;
    const bool flattened = dewarper.DewarpImage(frame, page, pageEdge, removeBackground, binarize);
    pictures.push_back(page);
    return flattened;
}

QSize FittingSize(QSize size, int width, int height)
{
    return size.scaled(width, height, Qt::KeepAspectRatio).expandedTo({1, 1});
}

} // namespace

bool CSingleImageProThread::GetCuttedImage(cv::Mat frame, std::vector<cv::Mat> &pictures,
                                           int cutType, int cutFlags, QJsonObject cutDetails)
{
    if (frame.empty())
        return false;
    const auto details = FromJson<CutDetails>(cutDetails);
    switch (cutType) {
    case CUT_NONE:
        pictures.push_back(frame);
        return true;
    case CUT_AUTOMATIC: {
        const cv::Mat page = cutFlags & 4 ? CutWithPerspective(frame, details.trim)
                                          : CutUpright(frame, details.trim);
        pictures.push_back(page.empty() ? frame : page);
        return true;
    }
    case CUT_FIXED: {
        cv::Mat page;
        if (!CutFixedRect(frame, FromJson<Press>(m_jsTaskData).cutRectangle, page))
            return false;
        pictures.push_back(page);
        return true;
    }
    case CUT_BOOK:
        return FlattenBook(frame, pictures, cutFlags, details.bookEdge);
    default:
        return false;
    }
}

bool CSingleImageProThread::ReduceShadow(cv::Mat picture, cv::Mat &result, int colorMode,
                                         EPageType pageType)
{
    if (picture.empty()) {
        v4Log("Error: empty mat input.", __FUNCTION__, __LINE__);
        return false;
    }
    if (colorMode == 2) {
        result = picture;
        return true;
    }
    if (colorMode != 0 && colorMode != 1)
        return false;
    return CImageProcess().GrayStretchEx(picture, result, 200, 255, 90, pageType);
}

bool CSingleImageProThread::SetImageColorMode(cv::Mat picture, cv::Mat &result, int colorMode)
{
    return CMatPro::MakeColorMode(picture, result, colorMode);
}

QString CSingleImageProThread::RecognizeBarcode(cv::Mat picture, bool blackAndWhite)
{
    return ReadBarcodeTexts(picture, blackAndWhite).join(";");
}

void CSingleImageProThread::GetRotatedImage(cv::Mat picture, cv::Mat &result, int angle)
{
    if (picture.empty())
        return;
    cv::Mat turned; // never the caller's pixels
    if (angle == 90)
        cv::rotate(picture, turned, cv::ROTATE_90_CLOCKWISE);
    else if (angle == 180)
        cv::rotate(picture, turned, cv::ROTATE_180);
    else if (angle == 270)
        cv::rotate(picture, turned, cv::ROTATE_90_COUNTERCLOCKWISE);
    else
        turned = picture;
    result = turned;
}

bool CSingleImageProThread::ResizeImage(cv::Mat picture, cv::Mat &result, float factor)
{
    const bool unchanged = factor > 0.999f && factor < 1.001f;
    if (picture.empty() || !(factor > 0) || unchanged)
        return false;
    cv::Mat resized;
    cv::resize(picture, resized, cv::Size(), factor, factor, cv::INTER_LINEAR);
    result = resized;
    return !result.empty();
}

bool CSingleImageProThread::ScaleImage(QString path, QPixmap &result, int width, int height)
{
    const QImage picture = LoadUprightImage(path);
    if (picture.isNull())
        return false;
    result = QPixmap::fromImage(picture.scaled(width, height, Qt::KeepAspectRatio));
    return true;
}

bool CSingleImageProThread::ScaleImage(cv::Mat &picture, QPixmap &result, int width, int height)
{
    const QSize size = FittingSize({picture.cols, picture.rows}, width, height);
    cv::Mat small = picture;
    // Few of the picture's pixels are looked at, but enough that text doesn't fall apart.
    constexpr int kSamples = 4;
    if (picture.cols > kSamples * size.width() && picture.rows > kSamples * size.height())
        cv::resize(picture, small, {kSamples * size.width(), kSamples * size.height()}, 0, 0,
                   cv::INTER_NEAREST);
    if (!small.empty() && width > 0 && height > 0) {
        cv::Mat scaled;
        cv::resize(small, scaled, {size.width(), size.height()}, 0, 0,
                   small.cols > size.width() ? cv::INTER_AREA : cv::INTER_NEAREST);
        if (Mat2QPixmap(scaled, result))
            return true;
    }
    v4Log("ScaleImage failed", __FUNCTION__, __LINE__);
    return false;
}

QPixmap CSingleImageProThread::GetNoScaleImage(int width, int height)
{
    const QPixmap picture(QString(":/image/%1/bad-image.png").arg(g_szUiName));
    return picture.isNull() ? picture : picture.scaled(width, height, Qt::KeepAspectRatio);
}

bool CSingleImageProThread::Mat2QImage(cv::Mat &matrix, QImage &picture)
{
    if (MatToImage(matrix, picture) == Conversion::Done)
        return true;
    v4Log(QString("cv::Mat image type not handled in switch: %1").arg(matrix.type()), __FUNCTION__,
          __LINE__);
    return false;
}

bool CSingleImageProThread::QImage2Mat(QImage &picture, cv::Mat &matrix)
{
    if (ImageToMat(picture, matrix) == Conversion::Done)
        return true;
    v4Log(QString("Pelt::QImageToCvMat() - QImage format not handled in switch:%1")
              .arg(picture.format()),
          __FUNCTION__, __LINE__);
    return false;
}

bool CSingleImageProThread::Mat2QPixmap(cv::Mat &matrix, QPixmap &pixmap)
{
    QImage picture;
    if (matrix.type() == CV_8UC3 && !matrix.empty()) {
        // The format that pixmaps have inside: the preview comes through here with every frame.
        picture = QImage(matrix.cols, matrix.rows, QImage::Format_RGB32);
        cv::cvtColor(matrix, PixelsOf(picture, CV_8UC4), cv::COLOR_BGR2BGRA);
    } else {
        if (!Mat2QImage(matrix, picture))
            return false;
        picture = picture.copy();
    }
    pixmap = QPixmap::fromImage(std::move(picture));
    return !pixmap.isNull();
}

bool CSingleImageProThread::QPixmap2Mat(QPixmap &pixmap, cv::Mat &matrix)
{
    QImage picture = pixmap.toImage();
    return QImage2Mat(picture, matrix);
}
