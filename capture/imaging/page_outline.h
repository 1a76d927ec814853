#pragma once

#include <opencv2/core.hpp>

#include <vector>

// Whether an open outline is that of a large page that a corner of the frame cuts off.
bool IsCutOffByCorner(const std::vector<cv::Point> &contour, cv::Size frame);
