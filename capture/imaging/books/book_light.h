#pragma once

#include <opencv2/core.hpp>

namespace pagecam
{

// A flattened spread (three channels) with white paper. The spine is one of its columns, or -1.
cv::Mat EvenlyLit(const cv::Mat &spread, int spine);

} // namespace pagecam
