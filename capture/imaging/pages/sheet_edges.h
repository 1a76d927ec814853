#pragma once

#include <opencv2/core.hpp>

#include <array>

// Where the sheet's own edge runs beside one border of a picture that was cut out: between them
// lies the desk, a wedge or a narrow strip. In pixels from the border, at its first and its last
// pixel.
struct SheetEdge
{
    bool wasFound = false;
    double first = 0, last = 0;

    double DepthAt(double share) const { return first + (last - first) * share; }
};

// Top, bottom, left and right. The inner edge of a printed band or a photograph is none.
std::array<SheetEdge, 4> FindSheetEdges(const cv::Mat &cut);
