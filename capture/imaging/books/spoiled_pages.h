#pragma once

#include <opencv2/core.hpp>

namespace pagecam
{

// The clean-up takes what is no paper for shadows: photographs, printed bands, the card of albums.
// Puts back what it has spoiled of a flattened spread. The spine is one of its columns, or -1.
void RestoreSpoiledPages(const cv::Mat &original, cv::Mat &cleaned, int spine);

} // namespace pagecam
