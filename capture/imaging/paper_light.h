#pragma once

#include <opencv2/core.hpp>

// How bright paper is, or would be, at every pixel of a page: lamps fall off towards the corners
// and hands throw shadows. Measured on a grid that many cells wide. Empty when the paper is darker
// than the minimum on average.
//
// On a document (mostly paper) columns without paper take over their neighbour's light; on other
// pages the light is smoothed along the rows as well.
cv::Mat MeasurePaperLight(const cv::Mat &picture, int gridWidth, int minPaperMean, bool isDocument);
