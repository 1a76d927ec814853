#pragma once

#include "capture/imaging/sheet_search.h"

#include <opencv2/core.hpp>

#include <vector>

// The outlines of papers that lie over the sheet's edge, as far as they hang out over the desk. An
// arm, a pen or a cup is none. The picture (blue, green and red) should be small and free of
// writing.
std::vector<cv::Point2f> FindOverhangs(const cv::Mat &picture, const Sheet &sheet);
