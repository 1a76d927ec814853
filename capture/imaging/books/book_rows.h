#pragma once

#include "capture/imaging/books/flat_grid.h"

#include <vector>

namespace pagecam
{

// How much lower the rows of a flattened page run in one strip than in the strip before it.
struct RowStep
{
    double first, second; // where the strips lie along the spread, as in BookShape
    double down;
    double lower; // as a share of the page's height
};

// Compares what is printed beside each other: lines of writing above all, but also ruled ones.
std::vector<RowStep> MeasureRows(const cv::Mat &flatGray, const FlatGrid &grid);

} // namespace pagecam
