#include "capture/imaging/books/dark_card.h"

#include "capture/imaging/basics/picture_tools.h"
#include "capture/imaging/books/bare_paper.h"

#include <opencv2/imgproc.hpp>

#include <algorithm>
#include <vector>

namespace pagecam
{

namespace
{

// The part of an outline along which the light changes at once. A lamp's reflection fades out.
double SharpShare(const std::vector<cv::Point> &outline, const cv::Mat &steps)
{
    constexpr float sharp = 0.15f;
    const auto count = std::count_if(outline.begin(), outline.end(), [&](cv::Point point) {
        return steps.at<float>(point) >= sharp;
    });
    return static_cast<double>(count) / static_cast<double>(outline.size());
}

// Photographs have four corners, and a border may be seen in parts only.
double ShareOfRectangle(const std::vector<cv::Point> &outline)
{
    std::vector<cv::Point> hull;
    cv::convexHull(outline, hull);
    return cv::contourArea(hull) / std::max<double>(cv::minAreaRect(hull).size.area(), 1);
}

} // namespace

bool IsDarkCard(const cv::Mat &blank)
{
    constexpr double brighter = 0.22; // logarithm of the light: no white paper differs so much
    constexpr double leastArea = 0.02, mostArea = 0.7; // of the page
    constexpr double mostlySharp = 0.8, nearlyRectangle = 0.9;
    const cv::Mat colours = Logarithms(blank), card = FindBarePaper(colours);
    if (cv::countNonZero(card) == 0)
        return false;
    const cv::Mat1f light = BrightestOf(colours);
    const cv::Mat isBright = light - BrightestOf(SpreadOverPrint(colours, card)) > brighter;
    cv::Mat steps;
    cv::morphologyEx(light, steps, cv::MORPH_GRADIENT, cv::Mat::ones(5, 5, CV_8U));
    const std::vector<std::vector<cv::Point>> outlines =
        OuterContours(isBright, cv::CHAIN_APPROX_NONE);
    return std::any_of(outlines.begin(), outlines.end(), [&](const auto &outline) {
        const double area = 1.0 * cv::boundingRect(outline).area() / blank.size().area();
        return area >= leastArea && area <= mostArea && !ReachesBorder(outline, blank.size()) &&
               SharpShare(outline, steps) >= mostlySharp &&
               ShareOfRectangle(outline) >= nearlyRectangle;
    });
}

} // namespace pagecam
