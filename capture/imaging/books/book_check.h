#pragma once

#include "capture/imaging/books/book_rows.h"
#include "capture/imaging/books/book_shape.h"

#include <opencv2/core.hpp>

#include <vector>

namespace pagecam
{

// Witnesses that know nothing of how a book was found. When one of them objects, the photograph is
// worth more than its flattened pages.

// Whether the book lies within the photograph, and the page map knows of no other page of it. How
// much of both must be the same, from 0 to 1, is for those to say who know how clear its edges are.
bool IsWholeBook(const cv::Mat &photograph, const BookShape &shape, double leastAgreement);

// Whether an outline that is higher than wide is one sheet, and not the half of a spread or a
// spread that lies on its side.
bool IsSingleSheet(const cv::Mat &photograph, const BookShape &shape);

// Whether the upper or the lower side of a page runs along a line of writing. On a white desk that
// is clearer than the paper's edge.
bool CutsWriting(const cv::Mat &photograph, const BookShape &shape);

// Whether the upper and the lower side of a page both go on beyond its outer corners. On a pale
// desk the rim of a picture is clearer than the edge of the margin around it.
bool CutsOffMargin(const cv::Mat &photograph, const BookShape &shape);

// Whether the rows of a flattened picture run straight, as far as rows can be seen.
bool AreStraight(const std::vector<RowStep> &rows);

} // namespace pagecam
