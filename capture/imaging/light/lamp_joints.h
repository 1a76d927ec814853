#pragma once

#include "capture/imaging/light/page_cells.h"

// The joints and feet of a lamp, and the ends of its arms: they hang together with its thin shadows
// and are as dark. Adds them to the share of light that is left in every cell.
void AddJointsAndFeet(const cv::Mat &isThinShadow, const PageCells &page, const cv::Mat &sheet,
                      cv::Mat &left);
