#pragma once

#include "capture/imaging/sheet_search.h"

#include <opencv2/core.hpp>

// A sheet's sides end at its corners. Where two of them run on beyond the side between them, that
// is a line printed on the sheet: moves it out to where both end, or out of the picture. The
// picture (blue, green and red) should be small and free of writing.
void ExtendBeyondPrint(const cv::Mat &picture, Sheet &sheet);
