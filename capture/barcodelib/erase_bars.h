#pragma once

#include <opencv2/core.hpp>

// Paints the linear barcode that is crossed by a line white. The line runs along a row or a column,
// from the first bar to the last; how high the bars are is found by following them.
void EraseBars(cv::Mat &gray, cv::Point lineStart, cv::Point lineEnd);
