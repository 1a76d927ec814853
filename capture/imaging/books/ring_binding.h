#pragma once

#include <opencv2/core.hpp>

namespace pagecam
{

// Between the sheets of an open ring binder or spiral pad lies its mechanism. These are the columns
// of a flattened spread, near the supposed spine, that are no paper. None in a bound book.
cv::Range FindRingBinding(const cv::Mat &flat, int supposed);

} // namespace pagecam
