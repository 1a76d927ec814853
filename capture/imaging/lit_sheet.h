#pragma once

#include "capture/imaging/page_cells.h"

// The cells that show bare paper, in whatever light: soft shadows darken it in small steps, sharp
// ones along a rim. Pictures and shaded boxes are no part of it.
cv::Mat FindLitSheet(const PageCells &page);
