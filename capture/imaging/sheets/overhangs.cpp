#include "capture/imaging/sheets/overhangs.h"

#include "capture/imaging/basics/geometry.h"
#include "capture/imaging/sheets/mapped_sheet.h"

std::vector<cv::Point2f> FindOverhangs(const cv::Mat &picture, const Sheet &sheet,
                                       const PageMap &map)
{
    constexpr double likePaper = 0.58; // most hands and cups have no straight sides
    constexpr double mostLoss = 0.1;   // else the edges are those of print, or of the sheet below
    std::vector<cv::Point2f> overhangs;
    for (const PageMap &paper : map.PapersOverEdge(sheet.corners)) {
        const PageMap::Corners rough = FitToMap(paper);
        const double agreement = paper.Agreement(rough);
        if (agreement < likePaper)
            continue;
        const Sheet exact =
            FindMappedSheet(picture, paper, agreement - mostLoss).value_or(Sheet{rough, {}});
        const std::vector<cv::Point2f> seen =
            CommonPart({exact.corners.begin(), exact.corners.end()}, FrameOf(picture.size()));
        overhangs.insert(overhangs.end(), seen.begin(), seen.end());
    }
    return overhangs;
}
