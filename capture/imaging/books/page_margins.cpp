#include "capture/imaging/books/page_margins.h"

#include "capture/imaging/basics/picture_tools.h"
#include "capture/imaging/basics/quantile.h"

#include <opencv2/imgproc.hpp>

#include <cstdlib>
#include <vector>

namespace pagecam
{

Margins LookAtMargins(const cv::Mat &page)
{
    constexpr double leastShare = 0.78; // of the margins: a hand may hold the page
    constexpr double mostColour = 0.19, sameLight = 0.08;        // of the brightest channel
    constexpr double lit = 0.9, more = 1.4, mostBrighter = 0.05; // are photographs on a dark page
    constexpr int darkest = 60, inset = 2;
    const cv::Size size(96, 136);
    cv::Mat small;
    cv::resize(page, small, size * 4, 0, 0, cv::INTER_AREA);
    cv::morphologyEx(small, small, cv::MORPH_CLOSE, cv::Mat::ones(7, 7, CV_8U)); // without writing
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
    const cv::Mat muchBrighter = light > more * Quantile(lights, lit);
    return {paper >= leastShare * static_cast<double>(lights.size()) &&
                cv::countNonZero(muchBrighter) < mostBrighter * size.area(),
            static_cast<double>(Median(lights)), colour};
}

} // namespace pagecam
