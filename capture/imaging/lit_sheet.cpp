#include "capture/imaging/lit_sheet.h"

#include "capture/imaging/page_regions.h"
#include "capture/imaging/picture_tools.h"
#include "capture/imaging/steps.h"

#include <opencv2/imgproc.hpp>

#include <algorithm>
#include <cmath>
#include <vector>

namespace
{

constexpr double smallPart = 0.003, largePart = 0.05; // of a page

bool IsLarge(const Region &region, const cv::Mat &page, double part = largePart)
{
    return static_cast<double>(region.size()) > part * static_cast<double>(page.total());
}

std::vector<Region> FindPaper(const PageCells &page)
{
    const double fewestCells = smallPart * static_cast<double>(page.brightness.total());
    return FindRegions(page, page.isPaperColour, static_cast<size_t>(fewestCells));
}

// Cells that are clearly darker than others of the region close by.
cv::Mat FindEdgesWithin(const PageCells &page, const Region &region)
{
    constexpr double clearStep = 0.9;
    const cv::Rect inside({}, page.brightness.size());
    cv::Mat own = cv::Mat::zeros(inside.size(), CV_8U), edges = own.clone();
    AddRegion(region, own);
    const auto isBrighter = [&](const cv::Point &cell, uchar brightness) {
        return inside.contains(cell) && own.at<uchar>(cell) &&
               brightness < clearStep * page.brightness.at<uchar>(cell);
    };
    for (const cv::Point &cell : region)
        for (const cv::Point &step :
             {cv::Point(2, 0), cv::Point(-2, 0), cv::Point(0, 2), cv::Point(0, -2)})
            if (isBrighter(cell + step, page.brightness.at<uchar>(cell)))
                edges.at<uchar>(cell) = 255;
    return edges;
}

// Straight edges that meet at a corner and have nothing outside.
std::vector<cv::Rect> FindBoxes(const cv::Mat &edges)
{
    constexpr int shortest = 8, gap = 3, frame = 5; // cells
    constexpr double onOutline = 0.7;
    cv::Mat level, upright, joined;
    cv::morphologyEx(edges, level, cv::MORPH_OPEN, cv::Mat::ones(1, shortest, CV_8U));
    cv::morphologyEx(edges, upright, cv::MORPH_OPEN, cv::Mat::ones(shortest, 1, CV_8U));
    const cv::Mat lines = level | upright;
    cv::dilate(lines, joined, cv::Mat::ones(gap, gap, CV_8U));
    std::vector<cv::Rect> boxes;
    for (const std::vector<cv::Point> &contour : OuterContours(joined)) {
        const cv::Rect box = cv::boundingRect(contour);
        if (std::min(box.width, box.height) < shortest + gap)
            continue;
        const cv::Rect inner(box.tl() + cv::Point(frame, frame),
                             box.br() - cv::Point(frame, frame));
        const int all = cv::countNonZero(lines(box));
        if (all - cv::countNonZero(lines(inner)) > onOutline * all)
            boxes.push_back(box);
    }
    return boxes;
}

// The light parts of a picture may hang together with the paper. Elsewhere it has a straight edge.
std::vector<Region> FindPaperWithoutPictures(PageCells page)
{
    std::vector<Region> paper = FindPaper(page);
    std::vector<cv::Rect> pictures;
    for (const Region &region : paper)
        if (IsLarge(region, page.brightness))
            for (const cv::Rect &box : FindBoxes(FindEdgesWithin(page, region)))
                pictures.push_back(box);
    if (pictures.empty())
        return paper;
    page.isPaperColour = page.isPaperColour.clone();
    for (const cv::Rect &picture : pictures)
        page.isPaperColour(picture).setTo(0);
    return FindPaper(page);
}

// Nothing printed is brighter than bare paper in full light.
Region TakeBrightest(const PageCells &page, std::vector<Region> &paper)
{
    const auto worth = [&page](const Region &region) {
        double sum = 0;
        for (const cv::Point &cell : region)
            sum += page.brightness.at<uchar>(cell);
        return sum / std::max(static_cast<double>(region.size()),
                              largePart * static_cast<double>(page.brightness.total()));
    };
    const auto brightest =
        std::max_element(paper.begin(), paper.end(), [&worth](const Region &a, const Region &b) {
            return worth(a) < worth(b);
        });
    Region region = std::move(*brightest);
    paper.erase(brightest);
    return region;
}

bool ReachesEdge(const Region &region, cv::Size page)
{
    constexpr int border = 2;
    constexpr double longEdge = 0.2;
    const cv::Rect inner(border, border, page.width - 2 * border, page.height - 2 * border);
    const auto atEdge =
        std::count_if(region.begin(), region.end(),
                      [&inner](const cv::Point &cell) { return !inner.contains(cell); });
    return static_cast<double>(atEdge) > longEdge * (page.width + page.height);
}

// Print keeps its margins, shadows do not.
bool CutsThroughWriting(const Rim &rim)
{
    constexpr double written = 0.25, crossed = 0.05;
    constexpr size_t fewest = 8; // a pen may have slipped across
    const auto all = static_cast<double>(rim.cells.size());
    return static_cast<double>(rim.written) > written * all ||
           (rim.crossed >= fewest && static_cast<double>(rim.crossed) > crossed * all);
}

// A shadow takes an even share of the light all along its rim. It seldom lies as straight on the
// page as print does, or else it cuts through writing. Nothing printed is brighter than the paper
// beside it: there the sheet lies in the shadow.
bool IsShadowed(const Rim &rim, const Rim::EvenPart &part)
{
    constexpr float brighter = 1.05f;
    constexpr double printed = 0.9;
    return part.ratio >= brighter || ShareOnUprightLines(part.cells) < printed ||
           CutsThroughWriting(rim);
}

// Half of a folded page, the shade of a shelf, or paper beyond a printed band.
bool IsPartOfPage(const Region &region, const Rim::EvenPart &part, const cv::Mat &sheet)
{
    constexpr double half = 0.15; // at least
    constexpr float sameLight = 0.12f;
    return IsLarge(region, sheet, half) || std::abs(part.ratio - 1) < sameLight;
}

bool BelongsToSheet(const PageCells &page, const Region &region, const cv::Mat &sheet)
{
    constexpr size_t shortest = 12;
    constexpr float darkest = 0.2f;
    constexpr double even = 0.4;
    const bool reachesEdge = ReachesEdge(region, sheet.size());
    Rim rim = FindRim(page, region, sheet, sharpRim);
    if (rim.cells.size() < shortest && reachesEdge)
        rim = FindRim(page, region, sheet, sheet.cols / 3); // across a band
    const Rim::EvenPart part = rim.FindEvenPart();
    if (part.cells.size() < shortest || part.ratio < darkest ||
        static_cast<double>(part.cells.size()) < even * static_cast<double>(rim.cells.size()))
        return false;
    return (reachesEdge && IsPartOfPage(region, part, sheet)) || IsShadowed(rim, part);
}

} // namespace

cv::Mat FindLitSheet(const PageCells &page)
{
    cv::Mat sheet = cv::Mat::zeros(page.brightness.size(), CV_8U);
    std::vector<Region> paper = FindPaperWithoutPictures(page);
    if (paper.empty())
        return sheet;
    AddRegion(TakeBrightest(page, paper), sheet);
    for (;;) { // what was added may lead to more
        const auto next = std::find_if(paper.begin(), paper.end(), [&](const Region &region) {
            return BelongsToSheet(page, region, sheet);
        });
        if (next == paper.end())
            break;
        AddRegion(*next, sheet);
        paper.erase(next);
    }
    ShowStep("sheet", sheet);
    return sheet;
}
