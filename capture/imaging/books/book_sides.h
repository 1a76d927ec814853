#pragma once

#include "capture/imaging/books/book_fit.h"

#include <opencv2/core.hpp>

#include <vector>

namespace pagecam
{

// The straight or slightly bent lines along which the paper ends: of each page the upper, the lower
// and the outer one. All pictures are as large as the shrunk photograph that is searched.

// The edge that lies on one side of the outline.
struct SideEdge
{
    double clearness = 0;  // on average: 0 where there is none, and up to 1
    double change = 0;     // of colour that is the same all along, in gray levels
    bool isOuter = false;  // neither the upper nor the lower side of a page
    bool isHidden = false; // by a hand, or in the dark
    bool isAtRim = false;  // of the photograph

    bool IsClear() const { return clearness >= 0.6; }
    // A white page on a white desk ends in a faint edge that is the same all along. Print looks
    // like that too where the page goes on beyond the photograph.
    bool IsSeen() const { return IsClear() || change >= (isAtRim ? 50 : 10); }
};
// Places where a hand hides the edge don't count, unless it hides nearly all of a side.
std::vector<SideEdge> MeasureSides(const BookFit &fit, const cv::Mat &small, const cv::Mat &hands);

// Moves the sides onto the lines for which most speaks: edges along all of each, the book before it
// and the desk behind it, and a shape that a book can have. It trusts edges or the likeliness more.
// The reach is in pixels.
enum class Trust
{
    Edges,
    Likeliness
};
void PullToSides(BookFit &fit, const cv::Mat &small, const cv::Mat &likeliness, Trust trust,
                 int reach, double stiffness);

} // namespace pagecam
