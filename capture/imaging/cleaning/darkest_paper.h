#pragma once

#include <opencv2/core.hpp>

// The brightness above which a pixel counts as paper, for each pixel: the paper around it less its
// noise, which is measured and kept within the two limits.
cv::Mat DarkestPaper(const cv::Mat &gray, int window, int minNoise, int maxNoise);
