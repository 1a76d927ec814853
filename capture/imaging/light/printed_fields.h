#pragma once

#include "capture/imaging/light/page_regions.h"

// Leaves out the regions that are printed in gray within bare paper: boxes, pictures, logos and
// watermarks, also with writing across their edges. The value is the picture's brightest channel.
void DropPrintedFields(const cv::Mat &value, const PageCells &page, std::vector<Region> &regions);
