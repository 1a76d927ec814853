#pragma once

#include "capture/imaging/sheets/page_map.h"
#include "capture/imaging/sheets/sheet_search.h"

#include <opencv2/core.hpp>

#include <vector>

// The corners of the papers that lie over a sheet's edge. The picture (blue, green and red) should
// be small and free of writing.
std::vector<cv::Point2f> FindOverhangs(const cv::Mat &picture, const Sheet &sheet,
                                       const PageMap &map);
