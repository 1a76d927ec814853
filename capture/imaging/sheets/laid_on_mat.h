#pragma once

#include "capture/imaging/sheets/page_map.h"
#include "capture/imaging/sheets/sheet_search.h"

#include <opencv2/core.hpp>

// Whether an outline is that of a mat, or of a part of one, on which the sheet lies. What is
// printed on a cover runs exactly along its sides; nobody lays a sheet down like that. The picture
// (blue, green and red) should be small and free of writing.
bool LiesOnMat(const cv::Mat &picture, const PageMap &map, const Sheet &sheet, const Sheet &mat);
