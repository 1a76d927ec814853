#pragma once

#include "capture/imaging/light/page_cells.h"

#include <vector>

// The brightness of paper in every cell, where only the sheet's cells show it.

// From near by where it can, from further away across large gaps.
cv::Mat SpreadOverGaps(const cv::Mat &brightness, const cv::Mat &isKnown);

struct PrintLight
{
    cv::Mat light;
    cv::Mat ground; // how bright the ground of the print is there, of 255 on bare paper; 0: picture
    std::vector<cv::Mat> pictures; // large ones, a mask for each
};

// What the paper around tells. The rims of shadows run on across the coloured rows of a table.
PrintLight SpreadLight(const PageCells &page, const cv::Mat &sheet);

// As smooth as a lamp throws it, whatever is printed.
cv::Mat FitLight(const cv::Mat &brightness, const cv::Mat &sheet);
