#pragma once

#include "capture/imaging/light/page_cells.h"

// The share of the light that falls on every cell (CV_32F) of an evenly printed page, whatever its
// colours: lamps fall off, and shadows have soft rims. Empty on others, as photographs are.
cv::Mat FindSoftShadows(const PageCells &page);
