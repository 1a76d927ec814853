#pragma once

#include "capture/imaging/book_shape.h"

#include <opencv2/core.hpp>

namespace pagecam
{

struct FoundBook
{
    BookShape shape;
    bool hasSpine = false;
    double clearness = 0; // of the edges along its outline, up to 1
    bool isSeenAllAround = false;

    bool IsSupported() const { return clearness >= 0.5 && isSeenAllAround; }
};

// Finds the open book, or the single sheet, in a photograph (blue, green and red), and how its
// pages bend. When there is none, what is found has no support.
FoundBook FindBook(const cv::Mat &photograph);

} // namespace pagecam
