#include "capture/imaging/cleaning/image_process.h"

#include "capture/imaging/basics/picture_tools.h"
#include "capture/imaging/cleaning/binarization.h"
#include "capture/imaging/pages/cut_page.h"

#include <opencv2/imgproc.hpp>

#include <algorithm>

bool CImageProcess::IsEmptyPage(cv::Mat source, int minSide, int maxCount)
{
    if (IsEmptyPicture(source))
        return source.empty();
    cv::Mat binary = CBinarization().AdaptiveThreshold(source, 301, 21, 0.4);
    CCutPage().FillBlackEdgeRegion(binary, 0.05f, 21);
    std::vector<std::vector<cv::Point>> contours;
    cv::findContours(~binary, contours, cv::RETR_LIST, cv::CHAIN_APPROX_SIMPLE);
    const auto count = std::count_if(contours.begin(), contours.end(), [=](const auto &contour) {
        return MinAreaRect(contour).size.area() >= static_cast<float>(minSide) * minSide;
    });
    return count < maxCount;
}
