#pragma once

#include <opencv2/core.hpp>

namespace pagecam
{

// 255 where the picture has the colours of skin, in any light; wood often is coloured alike.
cv::Mat FindSkin(const cv::Mat &picture);

// Where hands and black weights hold a book or a sheet down: 255 there, else 0. None on a desk that
// has their colour.
cv::Mat FindHandsAndWeights(const cv::Mat &small, const cv::Mat &mapped);

// The picture as if what is masked weren't there: the colours around it run on into it.
cv::Mat PaintedOver(const cv::Mat &picture, const cv::Mat &mask);

} // namespace pagecam
