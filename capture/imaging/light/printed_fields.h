#pragma once

#include "capture/imaging/light/page_regions.h"

// Leaves out the regions that are printed in gray within bare paper: boxes, pictures, logos and
// watermarks, also with writing across their edges. The value is the picture's brightest channel.
void DropPrintedFields(const cv::Mat &value, const PageCells &page, std::vector<Region> &regions);

// Whether a region is evenly darker than what lies around it and ends softly there, as shadows do
// and print does not.
bool EndsSoftly(const cv::Mat &value, const PageCells &page, const Region &region);
