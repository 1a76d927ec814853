#pragma once

#include "capture/imaging/page_cells.h"

// The brightness of paper in every cell, where only the sheet's cells show it.

// What the paper around tells: from near by where it can, from further away under large pictures.
// The rims of shadows run on across the coloured rows of a table.
cv::Mat SpreadLight(const PageCells &page, const cv::Mat &sheet);

// As smooth as a lamp throws it, whatever is printed.
cv::Mat FitLight(const PageCells &page, const cv::Mat &sheet);
