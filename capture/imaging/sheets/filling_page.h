#pragma once

#include "capture/imaging/sheets/close_view.h"
#include "capture/imaging/sheets/sheet_search.h"

#include <opencv2/core.hpp>

// A title page or a cover that fills the photograph looks much like a desk; and a picture on it, a
// printed frame, or what lies above a stripe across it, like a sheet. Whether this is such a one.
// The picture (blue, green and red) should be small and free of writing; the view shows the same in
// detail.
bool IsOnlyPartOfPage(const cv::Mat &picture, const CloseView &view, const Sheet &sheet);
