#pragma once

#include <opencv2/core.hpp>

// Boxes, bands and logos that are evenly printed in something dark, in a gray picture that was
// shrunk to a tenth: 255 there, else 0. Shadows are none, and neither are photographs.
cv::Mat FindSolidPrint(const cv::Mat &small);
