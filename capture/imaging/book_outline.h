#pragma once

#include <opencv2/core.hpp>

#include <vector>

namespace pagecam
{

// What stands out from the desk, whatever is printed on it and wherever a shadow lies. In a shrunk
// picture.
struct BookOutline
{
    static constexpr float scale = 0.2f;

    std::vector<cv::Point> contour;
    cv::Mat mask;
};

// Several, as the desk's grain and gaps in the outline are judged more or less severely: one of
// them is the book, others may be half of it or have some of the desk.
std::vector<BookOutline> FindBookOutlines(const cv::Mat &small);

} // namespace pagecam
