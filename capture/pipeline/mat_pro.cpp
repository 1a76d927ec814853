#include "capture/pipeline/mat_pro.h"

#include "capture/base/ztool.h"
#include "capture/imaging/basics/picture_tools.h"
#include "capture/imaging/cleaning/binarization.h"
#include "capture/imaging/cleaning/marker_ink.h"
#include "capture/imaging/pages/cut_page.h"

#include <cmath>
#include <opencv2/imgproc.hpp>

namespace
{

constexpr double kCardRatio = 85.6 / 54;

// A part of the picture, given in shares of its height and width.
cv::Mat Part(const cv::Mat &picture, double top, double bottom, double left, double right)
{
    const auto share = [](double part, int whole) { return static_cast<int>(part * whole); };
    return picture(cv::Range(share(top, picture.rows), share(bottom, picture.rows)),
                   cv::Range(share(left, picture.cols), share(right, picture.cols)));
}

// Chinese identity cards carry a red emblem at their upper left.
bool IsRed(const cv::Mat &part)
{
    int red = 0;
    for (int y = 0; y < part.rows; ++y) {
        const auto *pixel = part.ptr<cv::Vec3b>(y);
        for (int x = 0; x < part.cols; ++x) {
            const double b = pixel[x][0], g = pixel[x][1], r = pixel[x][2];
            red += r / g > 1.4 && r / b > 1.4;
        }
    }
    return static_cast<float>(red) / static_cast<float>(part.rows * part.cols) >= 0.3f;
}

// The other side has a line of text along its bottom.
bool HasTextLineAtBottom(const cv::Mat &card)
{
    const cv::Mat strip = Part(card, 0.82, 0.92, 0.35, 0.9);
    if (strip.empty())
        return false;
    cv::Mat examined;
    if (!CMatPro::MakeColorMode(strip, examined, 2))
        examined = strip;

    const int middle = examined.cols / 2;
    const auto dark = [&examined](int from, int to) {
        return cv::countNonZero(examined.colRange(from, to) < 20);
    };
    const double left = dark(0, middle), right = dark(middle, examined.cols);
    const double total = left + right;
    return static_cast<float>(total) / static_cast<float>(examined.rows * examined.cols) > 0.1f &&
           left / total > 0.166 && right / total > 0.166;
}

} // namespace

bool CMatPro::MakeColorMode(cv::Mat source, cv::Mat &destination, int mode)
{
    if (IsEmptyPicture(source) || mode < 0 || mode > 2)
        return false;
    if (mode == 0) {
        destination = source;
        return true;
    }
    if (mode == 1) {
        destination = ToReadableGray(source);
        return !destination.empty();
    }
    cv::Mat binary = CBinarization().AdaptiveThreshold(
        WithoutMarker(ToGrayBlueHeavy(source), source), 121, 10, 0.35);
    CBinarization().RemoveNoise(binary, 5);
    CCutPage().FillBlackEdgeRegion(binary, 0.05f, 21);
    destination = binary;
    return !destination.empty();
}

bool CMatPro::CorrectIDCardDirection(cv::Mat source, cv::Mat &destination)
{
    if (source.empty() || source.type() != CV_8UC3)
        return false;
    const double longSide = std::max(source.rows, source.cols);
    const double shortSide = std::min(source.rows, source.cols);
    if (std::abs(kCardRatio - longSide / shortSide) > 0.25)
        return false;

    cv::Mat card = source;
    if (source.cols < source.rows)
        cv::rotate(source, card, cv::ROTATE_90_CLOCKWISE);
    cv::Mat turned;
    cv::rotate(card, turned, cv::ROTATE_180);

    const bool upright = IsRed(Part(card, 0.1, 0.4, 0.05, 0.25));
    const bool upsideDown = !upright && IsRed(Part(card, 0.6, 0.9, 0.75, 0.95));
    if (upright || (!upsideDown && HasTextLineAtBottom(card)))
        destination = card;
    else if (upsideDown || HasTextLineAtBottom(turned))
        destination = turned;
    else
        return false;
    return true;
}

bool CMatPro::EnhanceRChannel(cv::Mat &picture)
{
    if (picture.type() != CV_8UC3 || picture.rows == 0)
        return false;
    constexpr double kWanted = 200;
    const auto isReddish = [](const cv::Vec3b &p) { return p[2] > p[0] + 20 && p[2] > p[1] + 20; };

    double sum = 0;
    int count = 0;
    for (const cv::Vec3b &pixel : cv::Mat_<cv::Vec3b>(picture)) {
        if (isReddish(pixel)) {
            sum += pixel[2];
            ++count;
        }
    }
    if (count == 0)
        return false;
    const double mean = sum / count;
    if (mean >= kWanted)
        return true;
    for (cv::Vec3b &pixel : cv::Mat_<cv::Vec3b>(picture))
        if (isReddish(pixel))
            pixel[2] = static_cast<uchar>(std::min(255.0, pixel[2] * kWanted / mean));
    return true;
}

cv::RotatedRect CMatPro::MakeFixedSize(cv::RotatedRect rect, float ratio)
{
    if (!(ratio > 0.001))
        return rect;
    if (ratio < rect.size.width / rect.size.height)
        rect.size.height = rect.size.width / ratio;
    else
        rect.size.width = ratio * rect.size.height;
    return rect;
}

int CMatPro::CorrectIntValue(int value, int minimum, int maximum, int fallback)
{
    return ZTool::CorrectIntValue(value, minimum, maximum, fallback);
}
