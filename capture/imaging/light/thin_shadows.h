#pragma once

#include "capture/imaging/light/page_cells.h"

// The share of the light that the shadows of thin straight things leave in every cell (CV_32F), as
// a lamp's arm or a cable throws them across print and paper. Empty where there are none that the
// sheet doesn't show in any case.
cv::Mat FindThinShadows(const PageCells &page, const cv::Mat &sheet);
