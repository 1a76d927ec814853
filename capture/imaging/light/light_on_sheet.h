#pragma once

#include "capture/imaging/light/cast_shadows.h"
#include "capture/imaging/light/light_under_print.h"

#include <vector>

// Those whose outlines are known.
struct SheetShadows
{
    std::vector<StraightShadow> straight;
    std::vector<CastShadow> others;
    cv::Mat thin; // the share of the light that those leave in each cell; empty without any
};

// Pixel by pixel, from what lies on the cells without those shadows. The page is as it was
// measured, and the value the picture's brightest channel.
cv::Mat LightOnSheet(const cv::Mat &value, const PageCells &page, PrintLight cells,
                     const SheetShadows &shadows);
