#pragma once

#include "capture/imaging/book_rows.h"
#include "capture/imaging/book_shape.h"

#include <opencv2/core.hpp>

#include <vector>

namespace pagecam
{

// Witnesses that know nothing of how a book was found. When one of them objects, the photograph is
// worth more than its flattened pages.

// Whether the book lies within the photograph, and the page map knows of no other page of it. The
// less clear the edges are that were found, the better the map must agree.
bool IsWholeBook(const cv::Mat &photograph, const BookShape &shape, double clearness);

// Whether an outline that is higher than wide is one sheet, and not the half of a spread or a
// spread that lies on its side.
bool IsSingleSheet(const cv::Mat &photograph, const BookShape &shape);

// Whether the rows of a flattened picture run straight, as far as rows can be seen.
bool AreStraight(const std::vector<RowStep> &rows);

} // namespace pagecam
