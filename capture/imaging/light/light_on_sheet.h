#pragma once

#include "capture/imaging/light/cast_shadows.h"
#include "capture/imaging/light/light_under_print.h"

#include <vector>

struct SheetShadows
{
    std::vector<StraightShadow> straight;
    std::vector<CastShadow> cast;
    cv::Mat left; // the share of the light that all others leave in each cell; empty without any
};

// Leaves that share of the light; all of it where no share is told.
void DimLight(const cv::Mat &left, cv::Mat &light);

// Pixel by pixel, from what lies on the cells without those shadows. The page is as it was
// measured, and the value the picture's brightest channel.
cv::Mat LightOnSheet(const cv::Mat &value, const PageCells &page, PrintLight cells,
                     const SheetShadows &shadows);
