#pragma once

#include "capture/imaging/sheets/page_map.h"
#include "capture/imaging/sheets/sheet_search.h"

#include <opencv2/core.hpp>

#include <vector>

// What hangs out over the desk where something lies across a sheet's edge.
struct Overhangs
{
    std::vector<cv::Point2f> papers; // their outlines
    cv::Mat arms;                    // what reaches in from outside the picture: a mask
};

// Papers have straight sides: a pen or a cup is none. The picture (blue, green and red) should be
// small and free of writing.
Overhangs FindOverhangs(const cv::Mat &picture, const Sheet &sheet, const PageMap &map);
