#pragma once

#include "capture/imaging/page_type.h"

#include <opencv2/core.hpp>

// How bright paper is, or would be, at every pixel of a page: lamps fall off towards the corners
// and hands throw shadows. Measured on a grid that many cells wide. Empty when the paper is darker
// than the minimum on average.
cv::Mat MeasurePaperLight(const cv::Mat &picture, int gridWidth, int minPaperMean,
                          EPageType pageType);
