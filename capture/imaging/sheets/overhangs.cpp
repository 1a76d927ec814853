#include "capture/imaging/sheets/overhangs.h"

#include "capture/imaging/basics/geometry.h"
#include "capture/imaging/basics/picture_tools.h"
#include "capture/imaging/sheets/held_down.h"
#include "capture/imaging/sheets/mapped_sheet.h"
#include "capture/imaging/sheets/sheet_grid.h"

#include <algorithm>
#include <optional>

namespace
{

using Corners = PageMap::Corners;

constexpr double leastOverSheet = 0.02; // of a paper: else it only lies beside

// Till receipts may be as narrow, but are shorter.
bool IsRuler(const std::vector<cv::Point2f> &outline, const Sheet &sheet)
{
    constexpr double widest = 0.25; // of the sheet's width
    constexpr double shortest = 5;  // times its own width
    const cv::Size2f size = MinAreaRect(outline).size, page = MinAreaRect(sheet.corners).size;
    const auto [width, length] = std::minmax(size.width, size.height);
    return width < widest * std::min(page.width, page.height) && length > shortest * width;
}

// With room for all of a paper that the map knows but a part of.
cv::Rect Around(const PageMap &paper)
{
    constexpr int room = 8; // cells
    const std::vector<cv::Point2f> region = paper.Region();
    if (region.empty())
        return {};
    const int margin = cvRound(room * paper.CellSize());
    const cv::Rect box = cv::boundingRect(region);
    return {box.x - margin, box.y - margin, box.width + 2 * margin, box.height + 2 * margin};
}

// Hands lie over the edge too.
bool IsSkin(const cv::Mat &picture, const PageMap &paper)
{
    constexpr double mostOfIt = 0.6;
    const std::vector<cv::Point2f> region = paper.Region();
    if (region.empty())
        return false;
    const cv::Rect box = cv::boundingRect(region) & cv::Rect({}, picture.size());
    cv::Mat inside = cv::Mat::zeros(picture.size(), CV_8U);
    FillContour(inside, {region.begin(), region.end()}, 255);
    return cv::mean(pagecam::FindSkin(picture(box)), inside(box))[0] > mostOfIt * 255;
}

bool LiesOver(const Sheet &sheet, const Corners &paper)
{
    const std::vector<cv::Point2f> outline(paper.begin(), paper.end());
    return CommonArea({sheet.corners.begin(), sheet.corners.end()}, outline) >
           leastOverSheet * cv::contourArea(outline);
}

// Clear edges all around tell a paper, even where the map shows but a trace of it. Without them its
// shape on the map must.
std::optional<Corners> FindPaper(const cv::Mat &picture, const LineFinder &lines,
                                 const Sheet &sheet, const PageMap &paper)
{
    constexpr size_t mostLines = 50;
    constexpr double likePaper = 0.5; // pens and shadows hardly look like one
    constexpr double likeNoHand = 0.88;
    constexpr double trace = 0.06;
    // What agrees less than that is print, or the sheet below.
    constexpr double mostLossWhenClear = 0.2, mostLoss = 0.06;
    const Corners rough = FitToMap(paper);
    const double agreement = paper.Agreement(rough);
    if (agreement < likeNoHand && IsSkin(picture, paper))
        return {};
    const bool isTold = agreement >= likePaper && paper.IsOverEdge() &&
                        paper.Enclosed(sheet.corners) > leastOverSheet;
    SheetCandidate clearest;
    const std::vector<StraightLine> nearby = lines.FindIn(Around(paper), mostLines);
    for (const SheetGrid &grid : SheetGrid::OfAll(nearby, picture.size()))
        grid.FindTraced(paper, isTold ? agreement - mostLossWhenClear : trace, clearest);
    if (clearest.score > 0 && LiesOver(sheet, clearest.sheet.corners))
        return clearest.sheet.corners;
    if (!isTold)
        return {};
    return FindMappedSheet(picture, paper, agreement - mostLoss).value_or(Sheet{rough, {}}).corners;
}

} // namespace

std::vector<cv::Point2f> FindOverhangs(const cv::Mat &picture, const LineFinder &lines,
                                       const Sheet &sheet, const PageMap &map)
{
    std::vector<cv::Point2f> overhangs;
    for (const PageMap &paper : map.PapersOverEdge(sheet.corners)) {
        const std::optional<Corners> corners = FindPaper(picture, lines, sheet, paper);
        if (!corners)
            continue;
        const std::vector<cv::Point2f> seen =
            CommonPart({corners->begin(), corners->end()}, FrameOf(picture.size()));
        if (!seen.empty() && !IsRuler(seen, sheet))
            overhangs.insert(overhangs.end(), seen.begin(), seen.end());
    }
    return overhangs;
}
