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

// How much of the photograph is written on outside the outlines. When that is a lot, a page fills
// it and they are only pictures or logos on that.
double WritingAround(const cv::Mat &photograph, const std::vector<cv::RotatedRect> &outlines);
