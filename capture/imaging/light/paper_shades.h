#pragma once

#include <opencv2/core.hpp>

// How much of the full light arrives on the cells of the sheet, as logarithms.
cv::Mat MeasureShades(const cv::Mat &brightness, const cv::Mat &sheet);

// A sharp shadow takes the same share of the light wherever it lies: the commonest one, as a
// logarithm. 0 when hardly any part of the sheet lies in such a shadow.
float CommonestDepth(const cv::Mat &shades, const cv::Mat &sheet);
