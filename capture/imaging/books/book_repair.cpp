// Paints over dark rims of a flattened spread. No operation of the application asks for it.

#include "capture/imaging/basics/picture_tools.h"
#include "capture/imaging/books/dewarp_image.h"

#include <algorithm>
#include <iostream>
#include <opencv2/imgproc.hpp>

namespace pagecam
{

namespace
{

using Contour = std::vector<cv::Point>;

void PaintWithRim(cv::Mat &mask, const Contour &contour)
{
    cv::drawContours(mask, std::vector<Contour>{contour}, 0, 255, 3);
    FillContour(mask, contour, 255);
}

int MeanOver(const cv::Mat &picture, const Contour &points)
{
    long long sum = 0;
    for (const cv::Point &point : points)
        sum += picture.at<uchar>(point);
    return static_cast<int>(sum / static_cast<long long>(points.size()));
}

bool TouchesBorder(cv::Rect box, cv::Size picture)
{
    return box.x < 2 || box.y < 2 || box.br().x >= picture.width - 2 ||
           box.br().y >= picture.height - 2;
}

// Small things at the border, and faint ones in the side margins.
bool IsMarginNoise(const Contour &contour, const cv::Mat &gradient, int sharp)
{
    const cv::Rect box = cv::boundingRect(contour);
    const int sideBand = static_cast<int>(static_cast<float>(gradient.cols) * 0.05f);
    if (TouchesBorder(box, gradient.size()) && std::min(box.width, box.height) < 2 * sideBand)
        return true;
    const bool inSideBand = box.br().x < sideBand || box.x > gradient.cols - sideBand;
    return inSideBand && MeanOver(gradient, contour) < sharp;
}

// A tall, thin blob along the spine.
bool IsSpineNoise(cv::Rect box, int pageEdge, int columns)
{
    return pageEdge > 0 && pageEdge < columns && box.x > pageEdge - 25 &&
           box.br().x < pageEdge + 25 && 2 * box.width < box.height;
}

// The outermost rows at the spine take over what lies further inside.
void PatchSpine(cv::Mat &picture, int pageEdge)
{
    const int band = static_cast<int>(static_cast<float>(picture.rows) * 0.03f + 0.5f);
    const cv::Rect columns =
        cv::Rect(pageEdge - 50, 0, 100, picture.rows) & cv::Rect({}, picture.size());
    if (columns.width < 1 || band < 1 || picture.rows < 4 * band)
        return;
    cv::Mat spine = picture(columns);
    spine.rowRange(band, 2 * band).copyTo(spine.rowRange(0, band));
    spine.rowRange(spine.rows - 2 * band, spine.rows - band)
        .copyTo(spine.rowRange(spine.rows - band, spine.rows));
}

cv::Scalar PaperColour(const cv::Mat &picture, const cv::Mat &noise, const Contour &contour)
{
    cv::Scalar sum;
    int count = 0;
    for (const cv::Point &point : contour) {
        if (noise.at<uchar>(point) == 255)
            continue;
        const uchar *pixel = picture.ptr(point.y) + point.x * picture.channels();
        for (int i = 0; i < picture.channels(); i++)
            sum[i] += pixel[i];
        ++count;
    }
    return count ? sum * (1.0 / count) : cv::Scalar::all(255);
}

} // namespace

void CDewarpImage::DetectKeyInfo(cv::Mat &picture, cv::Mat &content, cv::Mat &noise, int pageEdge,
                                 float ratio, int offset)
{
    if (IsEmptyPicture(picture))
        return;
    const cv::Mat dark = DarkestChannel(picture);
    const float longerSide = static_cast<float>(std::max(picture.rows, picture.cols));
    const int window = 2 * static_cast<int>(longerSide * ratio * 0.2f * 0.5f) + 1;
    const cv::Mat ink =
        dark <= EstimateBackground(dark, {0.2, BackgroundSettings::Box, window, offset, 40});

    cv::Mat gradient, unused;
    cv::morphologyEx(dark, gradient, cv::MORPH_GRADIENT, cv::Mat::ones(3, 3, CV_8U));
    const int sharp = static_cast<int>(
        cv::threshold(gradient, unused, 0, 255, cv::THRESH_BINARY | cv::THRESH_OTSU));

    noise = cv::Mat::zeros(picture.size(), CV_8U);
    for (const Contour &contour : OuterContours(ink))
        if (IsMarginNoise(contour, gradient, sharp) ||
            IsSpineNoise(cv::boundingRect(contour), pageEdge, picture.cols))
            PaintWithRim(noise, contour);
    content = ~noise & ink;
}

void CDewarpImage::FillMatRect(cv::Mat &picture, cv::Rect rect, int value)
{
    const cv::Rect inside({}, picture.size());
    if (IsEmptyPicture(picture) || rect.empty() || (rect & inside) != rect)
        return;
    picture(rect).setTo(cv::Scalar(std::max(value, 0), 0, 0, 0));
}

void CDewarpImage::RepairBlackArea(cv::Mat &picture, int &pageEdge, float ratio)
{
    if (IsEmptyPicture(picture))
        return;
    cv::Mat content, noise;
    DetectKeyInfo(picture, content, noise, pageEdge, ratio, 30);
    const float rows = static_cast<float>(picture.rows), cols = static_cast<float>(picture.cols);

    cv::Mat frame(picture.size(), CV_8U, cv::Scalar(255));
    if (pageEdge > 50) {
        PatchSpine(picture, pageEdge);
        FillMatRect(frame, {pageEdge - 50, 0, 100, picture.rows}, 0);
    }
    FillMatRect(frame,
                {static_cast<int>(ratio * cols), static_cast<int>(rows * 0.03f),
                 static_cast<int>((1 - 2 * ratio) * cols), static_cast<int>(rows * 0.94f)},
                0);

    cv::dilate(noise, noise, cv::getStructuringElement(cv::MORPH_ELLIPSE, {5, 5}));
    noise &= frame;
    cv::Mat blobs;
    cv::dilate(noise, blobs, cv::getStructuringElement(cv::MORPH_ELLIPSE, {3, 3}));
    const int upper = static_cast<int>(rows * 0.1f), lower = static_cast<int>(rows * 0.9f);
    cv::line(blobs, {0, upper}, {picture.cols, upper}, 0, 3);
    cv::line(blobs, {0, lower}, {picture.cols, lower}, 0, 3);

    int left = 0, right = picture.cols;
    for (const Contour &contour : OuterContours(blobs)) {
        const cv::Scalar colour = PaperColour(picture, noise, contour);
        cv::drawContours(picture, std::vector<Contour>{contour}, 0, colour, 3);
        FillContour(picture, contour, colour);
        const cv::Rect box = cv::boundingRect(contour);
        if (box.y <= upper || box.br().y >= lower)
            continue;
        if (box.x < 2)
            left = std::max(left, box.br().x);
        if (box.br().x >= picture.cols - 2)
            right = std::min(right, box.x);
    }
    std::cout << "iLeftPos = " << left << "\niRightPos = " << right << "\n";

    if (right < picture.cols - 1 && right > picture.cols / 2)
        picture = picture.colRange(0, right).clone();
    if (left != 0 && left < picture.cols && picture.cols >= 2) {
        pageEdge -= left;
        picture = picture.colRange(left, picture.cols).clone();
    }
}

} // namespace pagecam
