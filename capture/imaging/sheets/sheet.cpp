#include "capture/imaging/sheets/sheet.h"

Sheet Refined(Sheet sheet, const LineFinder &finder)
{
    std::vector<StraightLine> sides;
    for (size_t i = 0; i < 4; i++) {
        const cv::Point2d from = sheet.corners[i], to = sheet.corners[(i + 1) % 4];
        const cv::Point2d way = (to - from) * (1 / cv::norm(to - from)), normal(way.y, -way.x);
        const StraightLine side(normal, from.dot(normal));
        sides.push_back(finder.Refine(side, side.PositionOf(from), side.PositionOf(to)));
    }
    for (size_t i = 0; i < 4; i++)
        sheet.corners[i] = sides[(i + 3) % 4].Cross(sides[i]);
    return sheet;
}
