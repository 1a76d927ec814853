#pragma once

#include <opencv2/core.hpp>

// Gray as ToGrayBlueHeavy makes it, for a page that will be black and white: what somebody marked
// with a highlighter, or wrote on a pale coloured ground, stands on paper there.
cv::Mat ToGrayWithoutMarker(const cv::Mat &picture);
