#include "capture/imaging/sheet_edges.h"

#include "capture/imaging/picture_tools.h"
#include "capture/imaging/straight_lines.h"

#include <opencv2/imgproc.hpp>

#include <algorithm>
#include <cmath>

namespace
{

constexpr double longerSide = 500; // of the shrunk picture
constexpr int room = 12;           // pixels around it, so that lines can lie along its border
constexpr double deepest = 0.07;   // of the picture
constexpr double touching = 0.016; // a wedge ends that near to the border
constexpr double leastSeen = 0.5;
constexpr double thinnest = 0.8; // pixels of the shrunk picture: less is no edge of its own

// One border of the shrunk picture, seen from a corner.
struct Border
{
    cv::Point2d corner, along, inwards;
    double length, depth;
};

SheetEdge EdgeAt(const StraightLine &line, const Border &border, double scale)
{
    const double slope = line.Normal().dot(border.inwards);
    if (std::abs(slope) < 0.99) // by more than eight degrees
        return {};
    const auto depthAt = [&](double position) {
        const cv::Point2d point = border.corner + border.along * position;
        return (line.Distance() - point.dot(line.Normal())) / slope;
    };
    const double first = depthAt(0), last = depthAt(border.length);
    const double shallow = std::min(first, last), deep = std::max(first, last);
    if (shallow < -2 || shallow > touching * border.depth || deep < thinnest ||
        deep > deepest * border.depth)
        return {};
    const double from = line.PositionOf(border.corner + border.inwards * first);
    const double to =
        line.PositionOf(border.corner + border.along * border.length + border.inwards * last);
    // Where the sheet reaches the border nothing is to be seen.
    const double visible = std::min(1.0, (deep - thinnest) / std::max(deep - shallow, 0.01));
    const double seen = line.EdgeBetween(std::min(from, to), std::max(from, to));
    return {seen >= leastSeen * visible * border.length && seen > 10, std::max(first, 0.0) / scale,
            std::max(last, 0.0) / scale};
}

} // namespace

std::array<SheetEdge, 4> FindSheetEdges(const cv::Mat &cut)
{
    std::array<SheetEdge, 4> edges;
    const double scale = std::min(1.0, longerSide / std::max(cut.cols, cut.rows));
    const cv::Mat small = Shrink(cut, scale);
    if (std::min(small.cols, small.rows) < 5 * room)
        return edges;
    cv::Mat roomy;
    cv::medianBlur(small, roomy, 3);
    cv::copyMakeBorder(roomy, roomy, room, room, room, room, cv::BORDER_REPLICATE);
    const double width = small.cols, height = small.rows, near = room - 0.5;
    const double right = near + width, bottom = near + height;
    const std::array<Border, 4> borders{{{{near, near}, {1, 0}, {0, 1}, width, height},
                                         {{near, bottom}, {1, 0}, {0, -1}, width, height},
                                         {{near, near}, {0, 1}, {1, 0}, height, width},
                                         {{right, near}, {0, 1}, {-1, 0}, height, width}}};
    std::array<double, 4> strongest{};
    for (const StraightLine &line : LineFinder(roomy).Find(60))
        for (size_t i = 0; i < 4; i++) {
            const SheetEdge edge = EdgeAt(line, borders[i], scale);
            if (!edge.wasFound || line.Strength() <= strongest[i])
                continue;
            strongest[i] = line.Strength();
            edges[i] = edge;
        }
    return edges;
}
