#pragma once

#include "capture/imaging/book_shape.h"

#include <opencv2/core.hpp>

namespace pagecam
{

struct FoundBook
{
    BookShape shape;
    bool hasSpine = false;
    // How clear the edges along its outline are, up to 1: all together, and at the faintest side.
    double clearness = 0, faintest = 0;

    bool IsSupported() const { return clearness >= 0.6 && faintest >= 0.35; }
};

// Finds the open book, or the single sheet, in a photograph (blue, green and red), and how its
// pages bend. When there is none, what is found has no support.
FoundBook FindBook(const cv::Mat &photograph);

} // namespace pagecam
