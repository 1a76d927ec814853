#pragma once

#include "capture/imaging/light/page_cells.h"

// The edges of print, and the rims of sharp shadows: 255 in those cells. Straight ones are closed
// where something written, or the soft rim of a shadow, hides them.
cv::Mat FindSharpSteps(const PageCells &page);
