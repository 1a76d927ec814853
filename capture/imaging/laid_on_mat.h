#pragma once

#include "capture/imaging/page_map.h"
#include "capture/imaging/sheet_search.h"

#include <opencv2/core.hpp>

// Whether a rectangle within what was taken for the sheet is the sheet itself, laid on a mat. What
// is printed runs straight along its page's edges, but nobody lays down a sheet so exactly. The map
// must doubt the mat too: labels are stuck on askew.
bool LiesOnMat(const Sheet &sheet, const Sheet &mat, cv::Size picture, const PageMap &map);
