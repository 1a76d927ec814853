#pragma once

#include <opencv2/core.hpp>

namespace pagecam
{

// The column in which the two pages of a flattened book meet: both are brighter on either side of
// it, from top to bottom. -1 when there is none near the supposed one.
int FindGutter(const cv::Mat &flat, int supposed);

} // namespace pagecam
