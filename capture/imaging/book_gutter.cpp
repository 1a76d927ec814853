#include "capture/imaging/book_gutter.h"

#include "capture/imaging/picture_tools.h"

#include <opencv2/imgproc.hpp>

#include <algorithm>

namespace pagecam
{

int FindGutter(const cv::Mat &flat, int supposed)
{
    constexpr double near = 0.04, valley = 0.007; // of the book's width
    constexpr int blocks = 60;                    // down the page
    constexpr double leastDepth = 0.03;           // logarithm of the light, on average
    constexpr double most = 0.2, least = -0.1;    // that one block may count
    const int half = std::max(2, cvRound(valley * flat.cols)), margin = half + 2;
    const int reach = cvRound(near * flat.cols);
    const cv::Range band(supposed - reach - margin, supposed + reach + margin + 1);
    if (band.start < 0 || band.end > flat.cols || flat.rows < blocks)
        return -1;

    cv::Mat light;
    cv::resize(BrightestChannel(flat.colRange(band)), light, {band.size(), blocks}, 0, 0,
               cv::INTER_AREA);
    if(getenv("LINE")) cv::morphologyEx(light, light, cv::MORPH_CLOSE, cv::Mat::ones(1, atoi(getenv("LINE")), CV_8U)); // printed lines
    light.convertTo(light, CV_32F, 1, 2);
    cv::log(light, light);
    cv::blur(light, light, {3, 1});
    const cv::Range middle(margin, light.cols - margin);
    const auto shifted = [&](int by) {
        return light.colRange(middle.start + by, middle.end + by);
    };
    cv::Mat depth = cv::min(shifted(-half), shifted(half)) - shifted(0), votes;
    depth = cv::max(cv::min(depth, most), least);
    cv::reduce(depth.rowRange(3, blocks - 3), votes, 0, cv::REDUCE_AVG);
    double deepest = 0;
    cv::Point column;
    cv::minMaxLoc(votes, nullptr, &deepest, nullptr, &column);
    return deepest < leastDepth ? -1 : supposed - reach + column.x;
}

} // namespace pagecam
