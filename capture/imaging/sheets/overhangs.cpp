#include "capture/imaging/sheets/overhangs.h"

#include "capture/imaging/basics/geometry.h"
#include "capture/imaging/sheets/mapped_sheet.h"

#include <algorithm>

namespace
{

using Corners = PageMap::Corners;

double WidthOf(const std::vector<cv::Point2f> &outline)
{
    const cv::Size2f size = MinAreaRect(outline).size;
    return std::min(size.width, size.height);
}

} // namespace

std::vector<cv::Point2f> FindOverhangs(const cv::Mat &picture, const Sheet &sheet,
                                       const PageMap &map)
{
    constexpr double likePaper = 0.66; // most hands and cups have no straight sides
    constexpr double mostLoss = 0.06;  // else the edges are those of print, or of the sheet below
    constexpr double narrowest = 0.18; // of the sheet's width: a ruler is narrower
    const double leastWidth = narrowest * WidthOf({sheet.corners.begin(), sheet.corners.end()});
    std::vector<cv::Point2f> overhangs;
    for (const PageMap &paper : map.PapersOverEdge(sheet.corners)) {
        const Corners rough = FitToMap(paper);
        const double agreement = paper.Agreement(rough);
        if (agreement < likePaper || WidthOf(paper.Region()) < leastWidth)
            continue;
        const Sheet exact =
            FindMappedSheet(picture, paper, agreement - mostLoss).value_or(Sheet{rough, {}});
        const std::vector<cv::Point2f> seen =
            CommonPart({exact.corners.begin(), exact.corners.end()}, FrameOf(picture.size()));
        overhangs.insert(overhangs.end(), seen.begin(), seen.end());
    }
    return overhangs;
}
