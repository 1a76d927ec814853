#pragma once

#include "capture/imaging/codes/zbar_scan.h"

// Reads the linear codes of a gray picture, however they are turned. Much quicker than looking
// along every line of the picture, and more certain: each code is cut out with its bars upright,
// and its noise is averaged along them. Comes without outlines; a text may come twice.
std::vector<ScannedCode> ReadLinearCodes(const cv::Mat &gray);
