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
    int seenSides = 0;    // of its six: of each page the upper, the lower and the outer one
    int clearSides = 0;

    bool IsSeenAllAround() const { return seenSides == 6; }
    // Five clear sides tell where the last one runs: a dark picture ends on a dark desk, or a hand
    // lies there.
    bool IsSupported() const { return clearness >= 0.5 && (IsSeenAllAround() || clearSides >= 5); }
};

enum class Hands
{
    Seen,
    PaintedOver // the outline is guessed behind them
};

// Finds the open book, or the single sheet, in a photograph (blue, green and red), and how its
// pages bend. When there is none, or no hand to be painted over, what is found has no support.
FoundBook FindBook(const cv::Mat &photograph, Hands hands);

} // namespace pagecam
