#pragma once

#include <opencv2/core.hpp>

#include <vector>

namespace pagecam
{

// A page without the coloured bands and pictures that go up to its upper or lower edge from side to
// side: what is left has margins of paper. The whole page when there are none.
cv::Rect WithoutBands(const cv::Mat &page);

// The coloured marks on the outer edges of some books' pages, which tell chapters apart or hold the
// number of the page.
std::vector<cv::Rect> FindTabs(const cv::Mat &page);

} // namespace pagecam
