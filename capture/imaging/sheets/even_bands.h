#pragma once

#include "capture/imaging/sheets/close_view.h"
#include "capture/imaging/sheets/sheet_search.h"

#include <opencv2/core.hpp>

#include <array>

// Bands of a single colour beyond the sides of a sheet, however like the desk's that colour is. The
// picture (blue, green and red) should be small and free of writing; the view shows the same in
// detail. A depth is 0 where there is no such band.

// Those that end in sharp edges, for each side.
std::array<float, 4> DepthsOfEvenBands(const cv::Mat &picture, const CloseView &view,
                                       const Sheet &sheet);

// One that runs out of the picture, and is known by the writing on it.
float DepthOfBandToBorder(const cv::Mat &picture, const CloseView &view, const Sheet &sheet,
                          size_t side);
