#pragma once

#include "face/detect/shared/cascade_data.h"

#include <string>
#include <vector>

// One entry of a cascade's feature list. A brightness pattern has 3 x 3 blocks of the cell's size,
// a gradient histogram 2 x 2.
struct CascadeFeature
{
    cv::Rect cell;     // the upper left one
    int component = 0; // of a histogram: 9 bins of each cell
};

struct CascadeFile
{
    detect::CascadeData data;
    std::vector<CascadeFeature> features; // none for a feature type that isn't known
};

// False for a file that can't be read, is cut off, or holds anything that would lead the evaluation
// out of its lists or out of the window.
bool ReadCascadeFile(const std::string &path, CascadeFile &file);
