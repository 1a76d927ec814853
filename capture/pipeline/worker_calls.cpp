// What the worker offers by names of its own; the work is done by plain functions.

#include "capture/base/working_folders.h"
#include "capture/base/ztool.h"
#include "capture/pipeline/barcode_texts.h"
#include "capture/pipeline/file_formats.h"
#include "capture/pipeline/imagepro.h"
#include "capture/pipeline/mat_pro.h"
#include "capture/pipeline/merge_pictures.h"
#include "capture/pipeline/multi_page_maker.h"
#include "capture/pipeline/naming_rules.h"
#include "capture/pipeline/picture_steps.h"
#include "capture/pipeline/ways_to_cut.h"

#include <QDateTime>

using Worker = CSingleImageProThread;

// ---- Names

QString Worker::GetPicFileName(QJsonObject rules)
{
    return rules.isEmpty() ? QString() : NextPath(FromJson<OutputRule>(rules));
}

bool Worker::IsLegalFileName(QString name, int maximumLength)
{
    return ZTool::IsLegalFileName(name, maximumLength);
}

int Worker::CheckFileType(QString path)
{
    return ::CheckFileType(path);
}

QString Worker::GetTmpFileName()
{
    return AppTempDir() + "/" + QDateTime::currentDateTime().toString("yyMMddhhmmss");
}

// ---- Steps of a capture

bool Worker::SaveImage(cv::Mat &picture, QString path, int colorMode, bool tamperProof)
{
    return WritePicture(picture, path, {colorMode, m_iJpgQuality, m_dpi, tamperProof});
}

bool Worker::GetCuttedImage(cv::Mat frame, std::vector<cv::Mat> &pictures, int cutType,
                            int cutFlags, QJsonObject cutDetails)
{
    const auto press = FromJson<Press>(m_jsTaskData);
    return CutFrame(frame, cutType,
                    {cutFlags, FromJson<CutDetails>(cutDetails), press.cutRectangle}, pictures);
}

bool Worker::ReduceShadow(cv::Mat picture, cv::Mat &result, int colorMode, EPageType pageType)
{
    return ::ReduceShadow(picture, result, colorMode, pageType);
}

bool Worker::SetImageColorMode(cv::Mat picture, cv::Mat &result, int colorMode)
{
    return CMatPro::MakeColorMode(picture, result, colorMode);
}

QString Worker::RecognizeBarcode(cv::Mat picture, bool blackAndWhite)
{
    return ReadBarcodeTexts(picture, blackAndWhite).join(";");
}

void Worker::GetRotatedImage(cv::Mat picture, cv::Mat &result, int angle)
{
    if (!TurnPicture(picture, result, angle) && !picture.empty())
        result = picture;
}

bool Worker::ResizeImage(cv::Mat picture, cv::Mat &result, float factor)
{
    return ResizePicture(picture, result, factor);
}

// ---- Thumbnails and conversions

bool Worker::ScaleImage(QString path, QPixmap &result, int width, int height)
{
    return MakeThumbnail(path, result, {width, height});
}

bool Worker::ScaleImage(cv::Mat &picture, QPixmap &result, int width, int height)
{
    return MakeThumbnail(picture, result, {width, height});
}

QPixmap Worker::GetNoScaleImage(int width, int height)
{
    return BadPictureTile({width, height});
}

bool Worker::Mat2QImage(cv::Mat &matrix, QImage &picture)
{
    return ToImage(matrix, picture);
}

bool Worker::QImage2Mat(QImage &picture, cv::Mat &matrix)
{
    return ToMat(picture, matrix);
}

bool Worker::Mat2QPixmap(cv::Mat &matrix, QPixmap &pixmap)
{
    return ToPixmap(matrix, pixmap);
}

bool Worker::QPixmap2Mat(QPixmap &pixmap, cv::Mat &matrix)
{
    return ToMat(pixmap.toImage(), matrix);
}

// ---- Two pictures into one

bool Worker::MergeImage(QString first, QString second, QString output, int kind, int margin,
                        bool asA4)
{
    return MergeTwoPictures({first, second}, output, {kind, margin, asA4},
                            {0, m_iJpgQuality, m_dpi});
}

bool Worker::GetTBMergedImage(cv::Mat top, cv::Mat bottom, cv::Mat &result, int margin)
{
    return PutAbove(top, bottom, result, margin);
}

bool Worker::GetLRMergedImage(cv::Mat left, cv::Mat right, cv::Mat &result, int margin)
{
    return PutBeside(left, right, result, margin);
}

bool Worker::MergedIDCardToA4(cv::Mat merged, cv::Mat &page, int margin)
{
    return PutOnA4(merged, page, margin);
}

bool Worker::IsStdCardSize(QSize size)
{
    return HasCardShape(size);
}

bool Worker::SizeIsMatch(QSize first, QSize second)
{
    return AreOfLikeSize(first, second);
}
