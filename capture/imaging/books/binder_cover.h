#pragma once

#include "capture/imaging/books/book_shape.h"

#include <opencv2/core.hpp>

namespace pagecam
{

// The sheets in a ring binder lie on a wider cover. Takes its rim off an outline that runs around
// the cover; false when none is seen. Only for binders: a printed frame looks much the same.
bool TakeOffCover(const cv::Mat &photograph, BookShape &shape);

} // namespace pagecam
