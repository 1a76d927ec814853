#pragma once

#include "capture/imaging/book_shape.h"

#include <opencv2/core.hpp>

namespace pagecam
{

struct FoundBook
{
    BookShape shape;
    bool hasSpine = false;
    double support = 0;   // the share of its outline along which the picture has an edge
    double clearness = 0; // of these edges: 1 when none leaves a doubt

    bool IsSupported() const { return support >= 0.75; }
};

// Finds the open book, or the single sheet, in a photograph (blue, green and red), and how its
// pages bend. When there is none, what is found has no support.
FoundBook FindBook(const cv::Mat &photograph);

} // namespace pagecam
