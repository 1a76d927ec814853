#pragma once

#include "capture/imaging/sheets/close_view.h"
#include "capture/imaging/sheets/page_map.h"
#include "capture/imaging/sheets/sheet.h"

#include <opencv2/core.hpp>

#include <vector>

// The corners of the papers that lie over a sheet's edge.
std::vector<cv::Point2f> FindOverhangs(const CloseView &view, const Sheet &sheet,
                                       const PageMap &map);
