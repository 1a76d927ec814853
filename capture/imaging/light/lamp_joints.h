#pragma once

#include "capture/imaging/light/page_cells.h"

// The joints and feet of a lamp, and the ends of its arms: they hang together with its thin shadows
// and are as dark. Adds them to the share of light that is left in every cell.
void AddJointsAndFeet(const cv::Mat &isThinShadow, const PageCells &page, const cv::Mat &sheet,
                      cv::Mat &left);

// The share of the light that the shadows of fingers leave in every cell, which the cells take for
// writing: they are as dark as the hand, and hang together with it. Empty where there are none.
cv::Mat FindFingers(const PageCells &page, const cv::Mat &sheet);
