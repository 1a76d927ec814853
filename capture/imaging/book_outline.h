#pragma once

#include <opencv2/core.hpp>

#include <vector>

namespace pagecam
{

// An open book as it stands out from the desk, whatever is printed on its pages and wherever a
// shadow lies.
struct BookOutline
{
    cv::Mat mask; // of the picture shrunk by the scale; empty when nothing stands out
    float scale = 0.2f;

    std::vector<cv::Point> contour; // in the shrunk picture
};

std::vector<BookOutline> FindBookOutlines(const cv::Mat &picture);

} // namespace pagecam
