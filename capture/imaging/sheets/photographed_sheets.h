#pragma once

#include "capture/imaging/sheets/page_map.h"
#include "capture/imaging/sheets/sheet_search.h"

#include <opencv2/core.hpp>

#include <vector>

// What lies on the desk in one place: a sheet, or several that overlap.
struct SheetGroup
{
    std::vector<cv::Point2f> corners;
    bool isWhole = false; // a sheet by itself, and the corners are its own four, in order around it
};

// In the photograph's pixels, the one that is meant first. The search runs on a shrunk picture.
std::vector<SheetGroup> FindSheetGroups(const cv::Mat &photograph, float scale, const PageMap &map,
                                        SideBySide sheets);
