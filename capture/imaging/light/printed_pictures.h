// Pictures printed on a page, which cleaning may have taken for paper in a shadow.

#pragma once

#include <opencv2/core.hpp>

namespace pagecam
{

// A page (three channels) in a small fixed size, blank but for pictures. The others need it.
cv::Mat WithoutWriting(const cv::Mat &page);

// Whether a rectangular picture lies inside evenly lit margins: those are paper then.
bool HasPictureOnPaper(const cv::Mat &blank);

// The page in the light that makes its margins white; empty when they are not evenly lit. They must
// be paper.
cv::Mat WhitenMargins(const cv::Mat &page);

} // namespace pagecam
