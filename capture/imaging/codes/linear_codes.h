#pragma once

#include "capture/imaging/codes/zbar_scan.h"

// Reads the linear codes of a gray picture, however they are turned. Much quicker than looking
// along every line of the picture, and more certain: each code is cut out with its bars upright,
// and its noise is averaged along them. Outlines lie in that cut, not in the picture.
std::vector<ScannedCode> ReadLinearCodes(const cv::Mat &gray);
