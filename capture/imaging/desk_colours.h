#pragma once

#include <opencv2/core.hpp>

// Whether a region is part of the desk, however patterned that is: there is more of its colours
// around. The masks are as large as the picture (blue, green and red), which should be small.
bool IsColouredAsDesk(const cv::Mat &picture, const cv::Mat &nearSheet, const cv::Mat &region);
