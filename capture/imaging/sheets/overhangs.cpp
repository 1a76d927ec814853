#include "capture/imaging/sheets/overhangs.h"

#include "capture/imaging/basics/geometry.h"
#include "capture/imaging/basics/line_finder.h"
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

// No paper is that narrow, but rulers and pens are; only a part of them may have been found.
bool IsRuler(const Corners &outline, const Sheet &sheet)
{
    constexpr float widest = 0.14f; // of the sheet's width
    const cv::Size2f size = MinAreaRect(outline).size, page = MinAreaRect(sheet.corners).size;
    return std::min(size.width, size.height) < widest * std::min(page.width, page.height);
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
    constexpr double mostLoss = 0.2;
    const Corners rough = FitToMap(paper);
    const double agreement = paper.Agreement(rough);
    if (agreement < likeNoHand && IsSkin(picture, paper))
        return {};
    const bool isTold = agreement >= likePaper && paper.IsOverEdge() &&
                        paper.Enclosed(sheet.corners) > leastOverSheet;
    SheetCandidate clearest;
    const std::vector<StraightLine> nearby = lines.FindIn(Around(paper), mostLines);
    for (const SheetGrid &grid : SheetGrid::OfAll(nearby, picture.size()))
        grid.FindTraced(paper, isTold ? agreement - mostLoss : trace, clearest);
    if (clearest.score > 0 && LiesOver(sheet, clearest.sheet.corners))
        return clearest.sheet.corners;
    if (!isTold)
        return {};
    return FindMappedSheet(picture, paper, agreement - mostLoss).value_or(Sheet{rough, {}}).corners;
}

// A part of a photograph, looked at anew.
struct NearView
{
    NearView(const CloseView &whole, const cv::Rect &place)
        : part{whole.photograph(place),
               std::min(1.0f,
                        longerSide / static_cast<float>(std::max(place.width, place.height)))},
          corner(place.tl()),
          picture(WithoutWriting(Shrink(part.photograph, part.scale))),
          lines(picture),
          map(PageMap(part.photograph).Scaled(part.scale))
    {
    }

    static constexpr float longerSide = 520; // pixels
    const CloseView part;
    const cv::Point2f corner; // in the photograph
    const cv::Mat picture;    // small and free of writing
    const LineFinder lines;
    const PageMap map;
};

// With room for all of the paper that left the trace.
cv::Rect PlaceAround(const cv::Rect2f &trace, const CloseView &view)
{
    constexpr float usual = 0.65f; // of the photograph's sides
    constexpr float room = 1.6f;
    const cv::Size frame = view.photograph.size();
    const cv::Point2f centre = view.PlaceOf((trace.tl() + trace.br()) / 2);
    const float share =
        std::min(1.0f, std::max({usual, room * trace.width / view.scale / frame.width,
                                 room * trace.height / view.scale / frame.height}));
    const cv::Size size(cvFloor(frame.width * share), cvFloor(frame.height * share));
    return {std::clamp(cvRound(centre.x) - size.width / 2, 0, frame.width - size.width),
            std::clamp(cvRound(centre.y) - size.height / 2, 0, frame.height - size.height),
            size.width, size.height};
}

// In the photograph's pixels, as far as they lie in it.
std::vector<cv::Point2f> FindPapers(const CloseView &view, const cv::Rect &place,
                                    const Sheet &sheet)
{
    const NearView near(view, place);
    Sheet below = sheet;
    for (cv::Point2f &corner : below.corners)
        corner = ShrinkPoint(view.PlaceOf(corner) - near.corner, near.part.scale);
    std::vector<cv::Point2f> papers;
    for (const PageMap &paper : near.map.PapersOverEdge(below.corners)) {
        const std::optional<Corners> found = FindPaper(near.picture, near.lines, below, paper);
        if (!found || IsRuler(*found, below))
            continue;
        std::vector<cv::Point2f> outline;
        for (const cv::Point2f &corner : *found)
            outline.push_back(near.part.PlaceOf(corner) + near.corner);
        outline = CommonPart(outline, FrameOf(view.photograph.size()));
        papers.insert(papers.end(), outline.begin(), outline.end());
    }
    return papers;
}

} // namespace

std::vector<cv::Point2f> FindOverhangs(const CloseView &view, const Sheet &sheet,
                                       const PageMap &map)
{
    std::vector<cv::Point2f> overhangs;
    cv::Rect seen;
    for (const cv::Rect2f &trace : map.TracesOverEdge(sheet.corners)) {
        if (seen.contains(view.PlaceOf(trace.tl())) && seen.contains(view.PlaceOf(trace.br())))
            continue;
        seen = PlaceAround(trace, view);
        for (const cv::Point2f &corner : FindPapers(view, seen, sheet))
            overhangs.push_back(ShrinkPoint(corner, view.scale));
    }
    return overhangs;
}
