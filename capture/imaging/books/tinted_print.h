#pragma once

#include <opencv2/core.hpp>

namespace pagecam
{

// Puts pale coloured fields and skies back that the clean-up made white, wholly or in patches. A
// shadow hardly changes the paper's tint, but printed colours do. Both are the same page; before
// and after are they without writing.
void RestoreTintedPrint(const cv::Mat &page, cv::Mat &cleaned, const cv::Mat &before,
                        const cv::Mat &after);

} // namespace pagecam
