// Pictures printed on a page, which cleaning may have taken for paper in a shadow.

#pragma once

#include <opencv2/core.hpp>

namespace pagecam
{

// Whether a rectangular picture lies inside evenly lit margins: those are paper then.
bool HasPictureOnPaper(const cv::Mat &page);

// Puts printed pictures back, as bright as the paper around them was made, where the clean-up
// painted parts of them white. Both are the same page, before and after.
void RestoreBleachedPictures(const cv::Mat &page, cv::Mat &cleaned);

} // namespace pagecam
