#pragma once

#include "capture/imaging/codes/zbar_scan.h"

// QR codes whose modules are hardly larger than pixels.
std::vector<ScannedCode> ReadSmallQrCodes(const cv::Mat &gray);
