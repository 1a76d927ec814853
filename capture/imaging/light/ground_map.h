#pragma once

#include "capture/imaging/light/page_cells.h"

// How likely each cell of a page shows its bare ground, in whatever light: 255 is sure. A small
// trained network tells; it takes pictures and shaded boxes for no shadows.
cv::Mat MapGround(const PageCells &page);
