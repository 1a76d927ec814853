#include "capture/imaging/sheets/overhangs.h"

#include "capture/imaging/basics/geometry.h"
#include "capture/imaging/basics/picture_tools.h"
#include "capture/imaging/sheets/held_down.h"
#include "capture/imaging/sheets/mapped_sheet.h"

#include <opencv2/imgproc.hpp>

namespace
{

std::vector<cv::Point2f> SeenPart(const PageMap::Corners &corners, cv::Size picture)
{
    return CommonPart({corners.begin(), corners.end()}, FrameOf(picture));
}

// Some cards are coloured like that too.
bool MayBeHand(const cv::Mat &hands, const PageMap::Corners &outline)
{
    cv::Mat inside = cv::Mat::zeros(hands.size(), CV_8U);
    FillContour(inside, {outline.begin(), outline.end()}, 255);
    return cv::mean(hands, inside)[0] > 127;
}

} // namespace

std::vector<cv::Point2f> FindOverhangs(const cv::Mat &picture, const PageMap &map)
{
    // Hands and cups have no straight sides.
    constexpr double likePaper = 0.68, surelyPaper = 0.82;
    constexpr double mostLoss = 0.1; // else the edges are those of print, or of the sheet below
    std::vector<cv::Point2f> overhangs;
    cv::Mat hands;
    for (const PageMap &paper : map.PapersOverEdge()) {
        const PageMap::Corners rough = FitToMap(paper);
        const double agreement = paper.Agreement(rough);
        if (agreement < likePaper)
            continue;
        if (hands.empty())
            hands = pagecam::FindHands(picture, map.Likeliness(picture.size()));
        if (agreement < surelyPaper && MayBeHand(hands, rough))
            continue;
        const std::optional<Sheet> exact = FindMappedSheet(picture, paper, agreement - mostLoss);
        const std::vector<cv::Point2f> seen =
            SeenPart(exact ? exact->corners : rough, picture.size());
        overhangs.insert(overhangs.end(), seen.begin(), seen.end());
    }
    return overhangs;
}
