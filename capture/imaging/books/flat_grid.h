#pragma once

#include "capture/imaging/books/book_shape.h"

#include <opencv2/core.hpp>

#include <vector>

namespace pagecam
{

// The flattened book as a picture: its columns keep the widths that they were photographed with.
class FlatGrid
{
public:
    // A smaller scale gives a smaller flattened picture of the same photograph.
    FlatGrid(const BookShape &shape, cv::Size photograph, double scale = 1);

    cv::Size Size() const { return {static_cast<int>(m_along.size()), m_rows}; }
    double AlongOf(int column) const; // also beside the book
    int ColumnOf(double along) const;

    // The photograph's part between two columns, flattened.
    cv::Mat Flatten(const cv::Mat &photograph, cv::Range columns) const;

private:
    const BookShape m_shape;
    std::vector<double> m_along; // as in BookShape, of each column
    int m_rows = 0;
};

} // namespace pagecam
