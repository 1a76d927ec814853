#pragma once

#include "capture/imaging/sheets/close_view.h"
#include "capture/imaging/sheets/page_map.h"
#include "capture/imaging/sheets/sheet.h"

#include <opencv2/core.hpp>

#include <vector>

// Whether the sheets that were found, the one that is meant first, are only something printed on a
// page that fills the photograph. The picture (blue, green and red) should be small and free of
// writing; the view shows the same in detail.
bool ArePrinted(const cv::Mat &picture, const CloseView &view, const std::vector<Sheet> &sheets,
                const PageMap &map);

// Whether a sheet is a thing of its own, not something printed, although the map is unsure of it:
// nothing is written beside it, and all its sides are seen.
bool LiesOnBareDesk(const cv::Mat &picture, const CloseView &view, const Sheet &sheet);
