#pragma once

#include "capture/imaging/page_map.h"
#include "capture/imaging/sheet_search.h"

#include <opencv2/core.hpp>

#include <vector>

// The outlines of papers that lie over the sheet's edge, as far as the map knows them: those whose
// colours are too much like the desk's or the sheet's for FindOverhangs. The picture (blue, green
// and red) should be small and free of writing.
std::vector<cv::Point2f> FindMappedOverhangs(const cv::Mat &picture, const Sheet &sheet,
                                             const PageMap &map);
