#pragma once

#include "capture/imaging/sheets/page_map.h"
#include "capture/imaging/sheets/sheet_search.h"

#include <opencv2/core.hpp>

#include <vector>

// The rough outlines of papers over the sheet's edge that the map knows and the sheet's overhangs
// don't hold yet: those whose colours are too much like the desk's or the sheet's for
// FindOverhangs, which also tells where arms reach in. The picture (blue, green and red) should be
// small and free of writing.
std::vector<cv::Point2f> FindMappedOverhangs(const cv::Mat &picture, const Sheet &sheet,
                                             const cv::Mat &arms, const PageMap &map);
