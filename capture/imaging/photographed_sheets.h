#pragma once

#include "capture/imaging/page_map.h"

#include <opencv2/core.hpp>

#include <vector>

// What lies on the desk in one place: a sheet, or several that overlap.
struct SheetGroup
{
    std::vector<cv::Point2f> corners;
    bool isWhole = false; // a sheet by itself, and the corners are its own four, in order around it
};

// In the photograph's pixels, the clearest one first. The search runs on a shrunk picture.
std::vector<SheetGroup> FindSheetGroups(const cv::Mat &photograph, float scale, const PageMap &map);

// Whether a page fills the photograph and the outlines are only pictures or logos on it: there is
// writing all around them.
bool IsWrittenAround(const cv::Mat &photograph, const std::vector<cv::RotatedRect> &outlines);
