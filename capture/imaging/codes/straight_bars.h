#pragma once

#include <opencv2/core.hpp>

// Bars that are seen aslant, or lie on bent paper, run apart from row to row, and their mean would
// be a blur. Moves and stretches each row until its bars lie in line with those of the middle row.
cv::Mat StraightenBars(const cv::Mat &cut);
