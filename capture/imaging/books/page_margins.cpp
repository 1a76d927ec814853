#include "capture/imaging/books/page_margins.h"

#include "capture/imaging/basics/picture_tools.h"
#include "capture/imaging/basics/quantile.h"

#include <opencv2/imgproc.hpp>

#include <cstdlib>
#include <vector>

namespace pagecam
{

namespace
{

// The rings of a spiral pad interrupt the paper beside them at many places.
void TakeOffRings(cv::Mat side)
{
    constexpr int thickest = 14, fewest = 15, noticeable = 20;
    cv::Mat closed, covered;
    cv::morphologyEx(side, closed, cv::MORPH_CLOSE, cv::Mat::ones(thickest + 1, 1, CV_8U));
    cv::reduce(BrightestChannel(closed - side) > noticeable, covered, 1, cv::REDUCE_MAX);
    const int last = covered.rows - 1;
    if (cv::countNonZero(covered.rowRange(1, last + 1) > covered.rowRange(0, last)) >= fewest)
        closed.copyTo(side);
}

} // namespace

Margins LookAtMargins(const cv::Mat &page)
{
    constexpr double leastShare = 0.78; // of the margins: a hand may hold the page
    constexpr double mostColour = 0.19, sameLight = 0.08; // of the brightest channel
    constexpr int darkest = 60, inset = 2, beside = 16;
    const cv::Size size(96, 136);
    cv::Mat small;
    cv::resize(page, small, size * 4, 0, 0, cv::INTER_AREA);
    cv::morphologyEx(small, small, cv::MORPH_CLOSE, cv::Mat::ones(7, 7, CV_8U)); // without writing
    TakeOffRings(small.colRange(0, beside));
    TakeOffRings(small.colRange(small.cols - beside, small.cols));
    cv::resize(small, small, size, 0, 0, cv::INTER_AREA);
    const cv::Mat light = BrightestChannel(small), dark = DarkestChannel(small);

    std::vector<int> lights;
    std::vector<std::vector<int>> channels(static_cast<size_t>(small.channels()));
    int paper = 0;
    const auto look = [&](cv::Point at, cv::Point way) {
        const int here = light.at<uchar>(at), next = light.at<uchar>(at + way);
        lights.push_back(here);
        for (size_t i = 0; i < channels.size(); i++)
            channels[i].push_back(small.ptr(at.y, at.x)[i]);
        paper += here >= darkest && here - dark.at<uchar>(at) <= mostColour * here &&
                 std::abs(next - here) <= sameLight * here;
    };
    for (int x = inset; x < size.width - inset; x++)
        for (const int y : {inset, size.height - 1 - inset})
            look({x, y}, {1, 0});
    for (int y = inset; y < size.height - inset; y++)
        for (const int x : {inset, size.width - 1 - inset})
            look({x, y}, {0, 1});
    cv::Scalar colour;
    for (size_t i = 0; i < channels.size(); i++)
        colour[static_cast<int>(i)] = Median(channels[i]);
    return {paper >= leastShare * static_cast<double>(lights.size()),
            static_cast<double>(Median(lights)), colour};
}

} // namespace pagecam
