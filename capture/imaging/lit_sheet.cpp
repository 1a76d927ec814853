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

constexpr double smallPart = 0.0004, largePart = 0.05, mainPart = 0.2; // of a page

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
                              mainPart * static_cast<double>(page.brightness.total()));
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
    constexpr int border = 4; // a strip of desk is narrower
    constexpr double longEdge = 0.2;
    const cv::Rect inner(border, border, page.width - 2 * border, page.height - 2 * border);
    const auto atEdge =
        std::count_if(region.begin(), region.end(),
                      [&inner](const cv::Point &cell) { return !inner.contains(cell); });
    return static_cast<double>(atEdge) > longEdge * (page.width + page.height);
}

// Print keeps its margins, shadows do not.
bool CutsThroughLetters(const Rim &rim)
{
    constexpr double crossed = 0.05;
    constexpr size_t fewest = 8; // a pen may have slipped across
    return rim.crossed >= fewest &&
           static_cast<double>(rim.crossed) > crossed * static_cast<double>(rim.cells.size());
}

bool IsWrittenOn(const PageCells &page, const Region &region)
{
    constexpr double written = 0.04;
    const auto count = std::count_if(region.begin(), region.end(), [&page](const cv::Point &cell) {
        return page.isWritten.at<uchar>(cell) != 0;
    });
    return static_cast<double>(count) > written * static_cast<double>(region.size());
}

// Print in a pale colour is hardly darker than paper, whatever its shape.
bool IsTinted(const Rim &rim, const Rim::EvenPart &part)
{
    constexpr float clear = 8, darkest = 0.9f, brightest = 1.03f; // of 255, and of the paper
    const float difference =
        std::max({std::abs(rim.tint[0]), std::abs(rim.tint[1]), std::abs(rim.tint[2])});
    return difference >= clear && part.ratio >= darkest && part.ratio <= brightest;
}

// The rows of a table and boxes on a gray ground end at straight edges along the page, and leave
// what is written on them easy to read. A shadow seldom lies like that, or it comes in over the
// page's edge; so does the shade of a folded page.
bool IsPrinted(const PageCells &page, const Region &region, const Rim &rim,
               const Rim::EvenPart &part)
{
    constexpr double straight = 0.9, leastFilled = 0.7, largeShadow = 0.1;
    constexpr float darkestGround = 0.72f, darkestFold = 0.83f;
    const double filled = static_cast<double>(region.size()) / cv::boundingRect(region).area();
    if (ShareOnUprightLines(part.cells) < straight || CutsThroughLetters(rim) ||
        (filled < leastFilled && !IsLarge(region, page.brightness)))
        return false;
    if (ReachesEdge(region, page.brightness.size()) &&
        (part.ratio >= darkestFold || IsLarge(region, page.brightness, largeShadow)))
        return false;
    return part.ratio >= darkestGround || !IsWrittenOn(page, region);
}

// A shadow takes an even share of the light all along its rim.
bool BelongsToSheet(const PageCells &page, const Region &region, const cv::Mat &sheet)
{
    constexpr size_t shortest = 12;
    constexpr float darkest = 0.2f, samePaper = 0.97f;
    constexpr double even = 0.4, evenUnderTwoShadows = 0.2;
    const Rim rim = FindRim(page, region, sheet, sharpRim);
    const Rim::EvenPart part = rim.FindEvenPart();
    const double leastEven = CutsThroughLetters(rim) ? evenUnderTwoShadows : even;
    if (part.cells.size() < shortest || part.ratio < darkest ||
        static_cast<double>(part.cells.size()) < leastEven * static_cast<double>(rim.cells.size()))
        return false;
    if (IsTinted(rim, part))
        return false;
    return part.ratio >= samePaper || // or brighter: then the sheet lies in the shadow there
           !IsPrinted(page, region, rim, part);
}

// Paper beyond a printed band is as bright as that before it, or a large part in a shadow. The
// brightest such region comes first: the others may be further bands.
std::vector<Region>::iterator FindBeyondBand(const PageCells &page, std::vector<Region> &paper,
                                             const cv::Mat &sheet)
{
    constexpr size_t shortest = 12;
    constexpr float darkestShadow = 0.2f, sameLight = 0.88f;
    constexpr double largeShadow = 0.1;
    auto found = paper.end();
    float brightest = 0;
    for (auto region = paper.begin(); region != paper.end(); region++) {
        if (FindRim(page, *region, sheet, sharpRim).cells.size() >= shortest)
            continue;
        const Rim::EvenPart part = FindRim(page, *region, sheet, sheet.cols / 3).FindEvenPart();
        const bool isShadow =
            IsLarge(*region, sheet, largeShadow) && ReachesEdge(*region, sheet.size());
        if (part.cells.size() < shortest || part.ratio < (isShadow ? darkestShadow : sameLight) ||
            part.ratio <= brightest)
            continue;
        brightest = part.ratio;
        found = region;
    }
    return found;
}

} // namespace

cv::Mat FindLitSheet(const PageCells &page)
{
    cv::Mat sheet = cv::Mat::zeros(page.brightness.size(), CV_8U);
    std::vector<Region> paper = FindPaperWithoutPictures(page);
    if (paper.empty())
        return sheet;
    AddRegion(TakeBrightest(page, paper), sheet);
    for (bool isGrowing = true; isGrowing;) { // what was added may lead to more
        const auto added = std::remove_if(paper.begin(), paper.end(), [&](const Region &region) {
            const bool belongs = BelongsToSheet(page, region, sheet);
            if (belongs)
                AddRegion(region, sheet);
            return belongs;
        });
        isGrowing = added != paper.end();
        paper.erase(added, paper.end());
        if (isGrowing)
            continue;
        const auto beyond = FindBeyondBand(page, paper, sheet);
        if (beyond == paper.end())
            continue;
        AddRegion(*beyond, sheet);
        paper.erase(beyond);
        isGrowing = true;
    }
    ShowStep("sheet", sheet);
    return sheet;
}
