#pragma once

#include "capture/imaging/books/book_fit.h"

#include <opencv2/core.hpp>

namespace pagecam
{

// How much deeper the left (side -1) or the right page (1) sinks into the fold than its shape
// tells: as deep as the region that the book covers, unless the shrunk photograph contradicts.
BookShape::Fold MeasureFold(const BookFit &fit, const cv::Mat &small, const cv::Mat &region,
                            int side);

} // namespace pagecam
