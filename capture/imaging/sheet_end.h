#pragma once

#include "capture/imaging/sheet_search.h"

#include <opencv2/core.hpp>

// A sheet that seems to run out of the picture may end just before its border, where the strip of
// desk is too narrow to show an edge among others: moves such sides in. The picture (blue, green
// and red) should be small and free of writing.
void EndBeforeBorder(const cv::Mat &picture, Sheet &sheet);
