#pragma once

#include "capture/imaging/page_map.h"

#include <opencv2/core.hpp>

#include <array>
#include <vector>

// A sheet of paper, a card or a cover, known by its straight sides.
struct Sheet
{
    std::array<cv::Point2f, 4> corners; // in order around it
    std::vector<cv::Point2f> overhangs; // outlines of papers that lie over its edge
};

// Finds what lies on a desk by looking for four straight edges that end where they meet: what is
// printed on a sheet, a lamp's shadow or the pattern of a table cloth has no such outline. The
// picture (blue, green and red) should be small; the clearest sheet comes first.
std::vector<Sheet> FindSheets(const cv::Mat &picture, const PageMap &map);
