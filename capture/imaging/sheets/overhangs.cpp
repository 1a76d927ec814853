#include "capture/imaging/sheets/overhangs.h"

#include "capture/imaging/basics/geometry.h"
#include "capture/imaging/basics/side_steps.h"
#include "capture/imaging/sheets/mapped_sheet.h"

#include <algorithm>

namespace
{

using Corners = PageMap::Corners;

cv::Point2f CentreOf(const Corners &corners)
{
    return (corners[0] + corners[1] + corners[2] + corners[3]) / 4;
}

double WidthOf(const std::vector<cv::Point2f> &outline)
{
    const cv::Size2f size = MinAreaRect(outline).size;
    return std::min(size.width, size.height);
}

// Whether more of the same thing, not the desk, lies beyond the end that is farthest from the
// sheet: an arm reaches on from there, a paper doesn't.
bool GoesOn(const cv::Mat &picture, const Corners &corners, const Corners &sheet)
{
    constexpr float beside = 5;                                 // pixels
    constexpr double leastChange = 25, evenly = 2, alike = 0.7; // the first in gray levels
    const cv::Point2f centre = CentreOf(corners), away = CentreOf(sheet);
    size_t far = 0;
    double farthest = 0;
    for (size_t i = 0; i < 4; i++) {
        const double distance = cv::norm((corners[i] + corners[(i + 1) % 4]) / 2 - away);
        if (distance > farthest) {
            farthest = distance;
            far = i;
        }
    }
    // Along a part of a side, that far outside.
    const auto colour = [&](cv::Point2f from, cv::Point2f to, float outside) {
        const cv::Point2f way = (to - from) / std::max(1.0, cv::norm(to - from));
        cv::Point2f out(way.y, -way.x);
        if (out.dot(from - centre) < 0)
            out = -out;
        return ColourAlong(picture, from + out * outside, to + out * outside);
    };
    const cv::Point2f from = corners[far], to = corners[(far + 1) % 4];
    const cv::Point2f inset = (to - from) * 0.2f;
    const auto end = colour(from + inset, to - inset, beside);
    const auto inside = colour(from + inset, to - inset, -beside);
    const auto left = colour(from, from + (corners[(far + 3) % 4] - from) * 0.3f, beside);
    const auto right = colour(to, to + (corners[(far + 2) % 4] - to) * 0.3f, beside);
    if (!end || !inside || !left || !right)
        return false;
    const cv::Vec3f desk = (*left + *right) / 2;
    const double change = cv::norm(*end - desk, cv::NORM_INF);
    return change > leastChange && change > evenly * cv::norm(*left - *right, cv::NORM_INF) &&
           change > alike * cv::norm(*inside - desk, cv::NORM_INF);
}

} // namespace

std::vector<cv::Point2f> FindOverhangs(const cv::Mat &picture, const Sheet &sheet,
                                       const PageMap &map)
{
    constexpr double likePaper = 0.58; // most hands and cups have no straight sides
    constexpr double mostLoss = 0.1;   // else the edges are those of print, or of the sheet below
    constexpr double narrowest = 0.2;  // of the sheet's width: a ruler is narrower
    const double leastWidth = narrowest * WidthOf({sheet.corners.begin(), sheet.corners.end()});
    std::vector<cv::Point2f> overhangs;
    for (const PageMap &paper : map.PapersOverEdge(sheet.corners)) {
        const Corners rough = FitToMap(paper);
        const double agreement = paper.Agreement(rough);
        if (agreement < likePaper || WidthOf(paper.Region()) < leastWidth ||
            GoesOn(picture, rough, sheet.corners))
            continue;
        const Sheet exact =
            FindMappedSheet(picture, paper, agreement - mostLoss).value_or(Sheet{rough, {}});
        const std::vector<cv::Point2f> seen =
            CommonPart({exact.corners.begin(), exact.corners.end()}, FrameOf(picture.size()));
        overhangs.insert(overhangs.end(), seen.begin(), seen.end());
    }
    return overhangs;
}
