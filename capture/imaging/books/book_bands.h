#pragma once

#include <opencv2/core.hpp>

namespace pagecam
{

// A page without the coloured bands and pictures that go up to its upper or lower edge from side to
// side: what is left has margins of paper. The whole page when there are none.
cv::Rect WithoutBands(const cv::Mat &page);

} // namespace pagecam
