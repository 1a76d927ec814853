#pragma once

#include <opencv2/core.hpp>
#include <string>
#include <vector>

// A face as a camera or an office might spoil it. The box is what a detector would say.
struct DisturbedCopy
{
    std::string how;
    cv::Mat picture;
    cv::Rect face;
};

// Turned by 10 degrees both ways, the box shifted by 8 % both ways, darkened to 0.4, blurred to a
// third of its detail, saved as a poor JPEG.
std::vector<DisturbedCopy> DisturbedCopies(const cv::Mat &picture, const cv::Rect &face);
