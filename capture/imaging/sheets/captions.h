#pragma once

#include "capture/imaging/sheets/close_view.h"
#include "capture/imaging/sheets/sheet_search.h"

#include <opencv2/core.hpp>

#include <vector>

// Whether two colours may be the same in other light.
bool IsSameSurface(const cv::Vec3f &a, const cv::Vec3f &b);

// The middles of the lines of writing that run along a side of the outline and don't lie well
// within it, on an even ground of that colour: as titles and captions do beside a picture.
std::vector<cv::Point2f> FindCaptions(const CloseView &view, const Sheet &outline,
                                      const cv::Vec3f &ground);
