#pragma once

#include <opencv2/core.hpp>

#include <vector>

// Thins the white regions of a one-channel picture to lines one pixel wide, in place. Pixels nearer
// than the margin to the picture's border become black.
void ThiningSkeleton(cv::Mat &picture, int margin);

// The same on a map of bytes, rows without gaps, where everything but 0 belongs to a region. The
// margins (at least 1) are neither thinned nor cleared.
void ThinMap(unsigned char *map, int width, int height, int marginX, int marginY);
