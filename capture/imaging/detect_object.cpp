#include "capture/imaging/detect_object.h"

#include "capture/imaging/cut_page.h"
#include "capture/imaging/picture_tools.h"

#include <opencv2/imgproc.hpp>

#include <algorithm>
#include <cstdint>

bool CDetectObject::IsObjectInImage(cv::Mat picture, double minAreaRatio, double thresholdFactor,
                                    int medianSize, int kernelSize)
{
    constexpr float scale = 0.2f;
    constexpr float minSearchedRatio = 0.03f;
    cv::RotatedRect page;
    if (!CCutPage().GetCutRect(picture, page, thresholdFactor, medianSize, kernelSize, scale,
                               minSearchedRatio))
        return false;
    return page.size.area() / static_cast<float>(picture.total()) > minAreaRatio;
}

bool CDetectObject::IsTwoImageSimilar(cv::Mat &first, cv::Mat &second, float maxChangedRatio,
                                      int differenceThreshold)
{
    if (IsEmptyPicture(first) || first.size() != second.size() || first.type() != second.type())
        return false;
    cv::Mat difference;
    cv::absdiff(first, second, difference);
    const int changed = cv::countNonZero(BrightestChannel(difference) > differenceThreshold);
    return static_cast<float>(changed) <=
           static_cast<float>(first.rows) * maxChangedRatio * static_cast<float>(first.cols);
}

bool CDetectObject::IsPaperInImage(cv::Mat &picture, int minPercentage)
{
    constexpr double darkestPaper = 40;
    if (IsEmptyPicture(picture))
        return false;
    const cv::Mat gray = ToGrayBlueHeavy(picture);
    cv::Mat bright;
    const double level = cv::threshold(gray, bright, 0, 255, cv::THRESH_BINARY | cv::THRESH_OTSU);
    if (level < darkestPaper)
        bright = gray > darkestPaper;
    cv::dilate(bright, bright, {});
    double largest = 0;
    for (const std::vector<cv::Point> &contour : OuterContours(bright))
        largest = std::max(largest, cv::contourArea(contour));
    return static_cast<double>(static_cast<int64_t>(picture.total()) * minPercentage / 100) <
           largest;
}
