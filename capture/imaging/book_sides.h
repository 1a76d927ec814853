#pragma once

#include "capture/imaging/book_fit.h"

#include <opencv2/core.hpp>

#include <vector>

namespace pagecam
{

// The straight or slightly bent lines along which the paper ends: of each page the upper, the lower
// and the outer one. All pictures are as large as the shrunk photograph that is searched.

// How clear the edges are that lie on the outline, side by side: 0 where there is none, and up
// to 1.
std::vector<double> ClearnessOfSides(const BookFit &fit, const cv::Mat &small);

// Moves each side onto the line for which most speaks: edges along all of it, the book before it
// and the desk behind it. It trusts edges or the likeliness more. The reach is in pixels.
enum class Trust
{
    Edges,
    Likeliness
};
void PullToSides(BookFit &fit, const cv::Mat &small, const cv::Mat &likeliness, Trust trust,
                 int reach, double stiffness);

// A white margin on a white desk and a coloured band up to the edge of the page end in edges that
// are fainter than those inside. Where one runs further out along a whole side, the paper ends
// there, unless the page map or the desk's colours speak against it.
void PullToOuterSides(BookFit &fit, const cv::Mat &small, const cv::Mat &mapped);

} // namespace pagecam
