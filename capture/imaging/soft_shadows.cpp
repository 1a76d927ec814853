#include "capture/imaging/soft_shadows.h"

#include "capture/imaging/steps.h"

#include <opencv2/imgproc.hpp>

#include <cmath>
#include <vector>

namespace
{

constexpr float closeEnough = 0.03f; // where the light needs no correction
constexpr float maxStep = 0.04f;     // between neighbouring cells under a soft rim

bool IsClose(uchar a, uchar b, float tolerance)
{
    return std::abs(a - b) <= tolerance * static_cast<float>(b) + 1;
}

// Cells that small steps join, and how many of them have the expected light.
struct Region
{
    std::vector<cv::Point> cells;
    int expected = 0;
};

Region GrowRegion(const cv::Mat &measured, const cv::Mat &light, cv::Point start, cv::Mat &visited)
{
    const cv::Rect inside({}, measured.size());
    Region region;
    const auto add = [&](cv::Point cell) {
        visited.at<uchar>(cell) = 255;
        region.cells.push_back(cell);
        region.expected += IsClose(measured.at<uchar>(cell), light.at<uchar>(cell), closeEnough);
    };
    add(start);
    for (size_t next = 0; next < region.cells.size(); next++) {
        const cv::Point from = region.cells[next];
        for (const cv::Point &step :
             {cv::Point(1, 0), cv::Point(-1, 0), cv::Point(0, 1), cv::Point(0, -1)}) {
            const cv::Point to = from + step;
            if (inside.contains(to) && !visited.at<uchar>(to) &&
                IsClose(measured.at<uchar>(to), measured.at<uchar>(from), maxStep))
                add(to);
        }
    }
    return region;
}

// The sheet itself: of all regions, the one with the most cells in the expected light. Pictures are
// regions of their own.
cv::Mat FindSheet(const cv::Mat &measured, const cv::Mat &light)
{
    cv::Mat visited = measured == 0;
    Region sheet;
    for (int y = 0; y < measured.rows; y++) {
        for (int x = 0; x < measured.cols; x++) {
            if (visited.at<uchar>(y, x))
                continue;
            Region region = GrowRegion(measured, light, {x, y}, visited);
            if (region.expected > sheet.expected)
                sheet = std::move(region);
        }
    }
    cv::Mat isSheet = cv::Mat::zeros(measured.size(), CV_8U);
    for (const cv::Point &cell : sheet.cells)
        isSheet.at<uchar>(cell) = 255;
    return isSheet;
}

// The mean of the known values around each cell; where there are none, what it was.
void SpreadKnown(const cv::Mat &values, const cv::Mat &weights, int window, cv::Mat &result)
{
    cv::Mat sum, weight;
    cv::blur(values.mul(weights), sum, {window, window});
    cv::blur(weights, weight, {window, window});
    cv::Mat mean = sum / weight;
    mean.copyTo(result, weight > 0.1);
}

} // namespace

void FollowSoftShadows(const cv::Mat &measured, cv::Mat &light)
{
    const cv::Mat isSheet = FindSheet(measured, light);
    ShowStep("sheet", isSheet);
    cv::Mat is, expected, weights, correction(light.size(), CV_32F, cv::Scalar(1));
    measured.convertTo(is, CV_32F);
    light.convertTo(expected, CV_32F);
    isSheet.convertTo(weights, CV_32F, 1.0 / 255);
    const cv::Mat ratio = is / cv::max(expected, 1);
    for (int window : {41, 15, 5}) // the nearer the better
        SpreadKnown(ratio, weights, window, correction);
    cv::Mat corrected = expected.mul(correction);
    corrected.convertTo(light, CV_8U);
}
