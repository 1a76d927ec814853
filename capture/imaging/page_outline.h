#pragma once

#include <opencv2/core.hpp>

#include <vector>

// What an open outline near the frame's border can be.
enum class OutlineKind
{
    Nothing,
    Region,         // a page that lies wholly or mostly in the frame
    PageAtCorner,   // a large page cut off by a corner of the frame
    SliverAtCorner, // a strip along the frame's edge
};

OutlineKind JudgeOutline(const std::vector<cv::Point> &contour, cv::Size frame, float minAreaRatio);
