#pragma once

#include "capture/imaging/book_shape.h"

#include <opencv2/core.hpp>

namespace pagecam
{

// Finds the open book (or the single sheet) in a photograph, and how its pages bend.
struct FoundBook
{
    BookShape shape;
    bool hasSpine = false;
    double support = 0; // the share of its outline along which the picture has an edge
};
FoundBook FindBook(const cv::Mat &picture);

} // namespace pagecam
