#pragma once

#include <opencv2/core.hpp>

// Thins the white regions of a one-channel picture to lines one pixel wide, in place. Pixels nearer
// than the margin to the picture's border become black.
void ThiningSkeleton(cv::Mat &picture, int margin);
