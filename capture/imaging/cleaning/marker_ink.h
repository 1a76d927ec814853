#pragma once

#include <opencv2/core.hpp>

// The gray picture of a page that will be black and white. What somebody marked with a highlighter,
// or printed on a bright coloured ground, stands on paper there.
cv::Mat WithoutMarker(const cv::Mat &gray, const cv::Mat &picture);

// A page that will be gray: red and magenta nearly turn black there. Where dark letters stand on
// such colours, the ground becomes half as bright as paper.
cv::Mat WithReadableMarks(const cv::Mat &picture);
