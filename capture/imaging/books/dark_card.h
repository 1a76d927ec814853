#pragma once

#include <opencv2/core.hpp>

namespace pagecam
{

// Whether photographs lie on the page that are brighter than the page itself, or have such borders:
// it is card of an album then and not white paper in little light. The picture is without writing.
bool IsDarkCard(const cv::Mat &blank);

} // namespace pagecam
