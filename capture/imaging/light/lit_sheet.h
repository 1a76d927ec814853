#pragma once

#include "capture/imaging/light/page_cells.h"

// The cells that show bare paper, in whatever light, up to the edges of what is printed. The ground
// tells how likely each is; the value is the picture's brightest channel.
cv::Mat FindLitSheet(const cv::Mat &value, const PageCells &page, const cv::Mat &ground);

// Of that share of the sheet at least: the rest may lie in a shadow.
int BrightnessInLight(const PageCells &page, const cv::Mat &sheet, double share = 0.25);
