#pragma once

#include "capture/imaging/books/book_shape.h"

#include <opencv2/core.hpp>

namespace pagecam
{

// Beside the pages of a thick book the leaves below them are seen. Where the left (-1) or the right
// page (1) of an outline that runs around them ends, as in BookShape.
double FindEndOfPage(const cv::Mat &photograph, BookShape shape, int page);

} // namespace pagecam
