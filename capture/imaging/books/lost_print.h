#pragma once

#include <opencv2/core.hpp>

namespace pagecam
{

// The clean-up may take pale fields, skies and gray pictures for paper in a shadow, wholly or in
// patches, and leave patches of the paper as they are. Puts such print back, and makes the paper
// even: white, or coloured where most of it stayed so. All are the same page; before and after are
// without writing.
void RestoreLostPrint(const cv::Mat &page, cv::Mat &cleaned, const cv::Mat &before,
                      const cv::Mat &after, bool isWhitePaper);

// The page in the light that makes its paper white; empty when too little paper lies bare.
cv::Mat OnWhitePaper(const cv::Mat &page, const cv::Mat &before);

} // namespace pagecam
