#pragma once

#include "capture/imaging/basics/line_finder.h"
#include "capture/imaging/sheets/page_map.h"
#include "capture/imaging/sheets/sheet_search.h"

#include <opencv2/core.hpp>

#include <vector>

// The corners of the papers that lie over a sheet's edge. The picture (blue, green and red) should
// be small and free of writing, which is also where the lines are.
std::vector<cv::Point2f> FindOverhangs(const cv::Mat &picture, const LineFinder &lines,
                                       const Sheet &sheet, const PageMap &map);
