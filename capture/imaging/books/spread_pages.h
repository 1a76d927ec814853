#pragma once

#include <opencv2/core.hpp>

#include <algorithm>
#include <vector>

namespace pagecam
{

// The columns of both pages, or of the one that a spread without a spine (-1) is.
inline std::vector<cv::Range> PagesOf(const cv::Mat &spread, int spine)
{
    const int seam = std::clamp(spine, 0, spread.cols);
    std::vector<cv::Range> pages;
    for (const cv::Range &page : {cv::Range(0, seam), cv::Range(seam, spread.cols)})
        if (!page.empty())
            pages.push_back(page);
    return pages;
}

} // namespace pagecam
