#pragma once

#include <opencv2/core.hpp>

// The gray picture of a page that will be black and white. What somebody marked with a highlighter,
// or printed on a bright coloured ground, stands on paper there.
cv::Mat WithoutMarker(const cv::Mat &gray, const cv::Mat &picture);

// Red and magenta nearly turn black in it. But where dark letters stand on such colours, the ground
// becomes half as bright as paper.
cv::Mat ToReadableGray(const cv::Mat &picture);
