#include "capture/imaging/book_gutter.h"

#include "capture/imaging/picture_tools.h"

#include <opencv2/imgproc.hpp>

#include <algorithm>

namespace pagecam
{

namespace
{

constexpr int blocks = 60, margin = 3; // down the page; the outermost ones may show the desk

// How much darker each column is than those at a distance on either side, block by block, as a
// logarithm of the light. One block may count only so much.
cv::Mat DepthOfValleys(const cv::Mat &flat, int distance)
{
    constexpr double most = 0.2, least = -0.1;
    cv::Mat light;
    cv::resize(BrightestChannel(flat), light, {flat.cols, blocks}, 0, 0, cv::INTER_AREA);
    light.convertTo(light, CV_32F, 1, 2);
    cv::log(light, light);
    cv::blur(light, light, {3, 1});
    const auto shifted = [&](int by) {
        return light.colRange(distance + by, light.cols - distance + by);
    };
    const cv::Mat depth = cv::min(shifted(-distance), shifted(distance)) - shifted(0);
    return cv::max(cv::min(depth, most), least);
}

double MostOnAverage(const cv::Mat &depth, cv::Range rows, cv::Range columns, int &column)
{
    cv::Mat average;
    cv::reduce(depth(rows, columns & cv::Range(0, depth.cols)), average, 0, cv::REDUCE_AVG);
    double most = 0;
    cv::Point at;
    cv::minMaxLoc(average, nullptr, &most, nullptr, &at);
    column = std::max(columns.start, 0) + at.x;
    return most;
}

} // namespace

int FindGutter(const cv::Mat &flat, int supposed)
{
    constexpr double near = 0.04, valley = 0.007; // of the book's width
    constexpr double leastDepth = 0.03, leastInMargins = 0.025;
    const int distance = std::max(2, cvRound(valley * flat.cols));
    const int reach = cvRound(near * flat.cols) + distance;
    const cv::Range band(supposed - reach, supposed + reach + 1);
    if (band.start < 0 || band.end > flat.cols || flat.rows < blocks)
        return -1;
    const cv::Mat depth = DepthOfValleys(flat.colRange(band), distance);
    int column = 0, unused = 0;
    if (MostOnAverage(depth, {margin, blocks - margin}, {0, depth.cols}, column) < leastDepth)
        return -1;
    // A line of print ends where the margins begin, the gutter doesn't.
    const cv::Range beside(column - 3, column + 4);
    const double above = MostOnAverage(depth, {1, 1 + margin}, beside, unused);
    const double below = MostOnAverage(depth, {blocks - 1 - margin, blocks - 1}, beside, unused);
    return above + below < 2 * leastInMargins ? -1 : band.start + distance + column;
}

int FindSeam(const cv::Mat &flat, int supposed)
{
    constexpr double near = 0.008; // of the book's width: so exactly its shape is known
    constexpr int beside = 4, clear = 20; // pixels and gray levels
    constexpr size_t mostUnclear = blocks / 4;
    const int reach = cvRound(near * flat.cols);
    const cv::Range band(supposed - reach - beside, supposed + reach + beside + 1);
    if (band.start < 0 || band.end > flat.cols || flat.rows < blocks)
        return supposed;
    cv::Mat colours, steps;
    cv::resize(flat.colRange(band), colours, {band.size(), blocks}, 0, 0, cv::INTER_AREA);
    cv::absdiff(colours.colRange(0, band.size() - 2 * beside),
                colours.colRange(2 * beside, band.size()), steps);
    cv::sort(BrightestChannel(steps), steps, cv::SORT_EVERY_COLUMN | cv::SORT_ASCENDING);
    double highest = 0;
    cv::Point at;
    cv::minMaxLoc(steps.row(mostUnclear), nullptr, &highest, nullptr, &at);
    return highest < clear ? supposed : band.start + beside + at.x;
}

} // namespace pagecam
