#pragma once

#include <opencv2/core.hpp>

// A gray picture in which everything that is written on is equally bright: the shaded rows of a
// table, and paper in a shadow. Shaded fields get an outline instead. Where
// there is nothing of the kind, the picture itself.
cv::Mat WithoutShading(const cv::Mat &gray);
