#pragma once

#include <opencv2/core.hpp>

namespace pagecam
{

// The column in which the two pages of a flattened book meet: both are brighter on either side of
// it, from top to bottom. -1 when there is none near the supposed one.
int FindGutter(const cv::Mat &flat, int supposed);

// How many columns further to the right a gutter that was found there is at the bottom of the pages
// than at their top.
double LeanOfGutter(const cv::Mat &flat, int gutter);

// The column in which a line, or a change of colours, goes from the top of the pages to their
// bottom: the fold of a book that lies flat. -1 when there is none near the supposed one.
int FindFold(const cv::Mat &flat, int supposed);

// Whether nothing is printed across a column, so that the pages may be parted there.
bool IsUnprinted(const cv::Mat &flat, int column);

// Where exactly one page ends and the other begins, halfway down the pages: a sharp line or change
// of colours goes from top to bottom there. It may lie that many columns further to the right at
// the bottom than at the top.
struct Seam
{
    int column = -1; // when there is none near the supposed one
    int lean = 0;
};
Seam FindSeam(const cv::Mat &flat, int supposed);

} // namespace pagecam
