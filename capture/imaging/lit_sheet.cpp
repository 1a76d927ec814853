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
    constexpr int shortest = 8, gap = 3, frame = 3; // cells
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

// Whether one region is a printed box on the other.
bool LiesOn(const PageCells &page, const Region &box, const Region &paper)
{
    constexpr float brightest = 0.97f;
    constexpr double even = 0.9;
    if (cv::boundingRect(box).area() > cv::boundingRect(paper).area())
        return false;
    cv::Mat sheet = cv::Mat::zeros(page.brightness.size(), CV_8U);
    AddRegion(paper, sheet);
    const Rim rim = FindRim(page, box, sheet, sharpRim);
    const Rim::EvenPart part = rim.FindEvenPart();
    return part.ratio < brightest && EndsAtBox(box, part.cells) &&
           static_cast<double>(part.cells.size()) >= even * static_cast<double>(rim.cells.size());
}

// Nothing printed is brighter than bare paper in full light.
std::vector<Region>::iterator FindBrightest(const PageCells &page, std::vector<Region> &paper)
{
    const auto worth = [&page](const Region &region) {
        std::vector<uchar> light;
        for (const cv::Point &cell : region)
            light.push_back(page.brightness.at<uchar>(cell));
        const auto lit = light.begin() + static_cast<std::ptrdiff_t>(light.size() * 3 / 4);
        std::nth_element(light.begin(), lit, light.end()); // some of it may lie in a shadow
        return *lit * std::min(1.0, static_cast<double>(region.size()) /
                                        (mainPart * static_cast<double>(page.brightness.total())));
    };
    auto brightest =
        std::max_element(paper.begin(), paper.end(), [&worth](const Region &a, const Region &b) {
            return worth(a) < worth(b);
        });
    // A box may be larger than the paper in full light around it.
    const auto below = std::find_if(paper.begin(), paper.end(), [&](const Region &region) {
        return &region != &*brightest && IsLarge(region, page.brightness) &&
               LiesOn(page, *brightest, region);
    });
    return below == paper.end() ? brightest : below;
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
    constexpr double crossed = 0.03;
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

// Lamps tint shadows a little, and the more the darker those are. What differs clearly is print.
bool IsTinted(const Rim &rim, float ratio)
{
    constexpr float clear = 8, palest = 0.9f, brightest = 1.03f; // of 255, and of the paper
    constexpr float inDark = 60;
    const float difference =
        std::max({std::abs(rim.tint[0]), std::abs(rim.tint[1]), std::abs(rim.tint[2])});
    return ratio <= brightest && difference >= clear + inDark * std::max(palest - ratio, 0.0f);
}

// The part between a fold and the page's edges, or what lies in the shadow of a cupboard.
bool IsPanel(const Region &region, cv::Size page)
{
    constexpr double narrowest = 0.28;
    const cv::Rect box = cv::boundingRect(region);
    return ReachesEdge(region, page) && box.width >= narrowest * page.width &&
           box.height >= narrowest * page.height;
}

// Headers are often darker than anything else that is written on.
bool IsBand(const Region &region)
{
    constexpr int longer = 4;
    const cv::Size box = cv::boundingRect(region).size();
    return std::max(box.width, box.height) >= longer * std::min(box.width, box.height);
}

// The rows of a table and boxes on a gray ground end at straight edges along the page, and leave
// what is written on them easy to read. A shadow seldom lies like that; the shade of a folded page
// does.
bool IsPrinted(const PageCells &page, const Region &region, const Rim &rim,
               const Rim::EvenPart &part)
{
    constexpr float darkestBand = 0.55f, darkestBox = 0.72f;
    const float darkest = IsBand(region) ? darkestBand : darkestBox;
    return EndsAtBox(region, part.cells) && !CutsThroughLetters(rim) &&
           !IsPanel(region, page.brightness.size()) &&
           (part.ratio >= darkest || !IsWrittenOn(page, region));
}

// The rows between coloured ones may touch the rest of the sheet with their short sides only.
bool IsSameInSameLight(const PageCells &page, const Region &region, const cv::Mat &sheet)
{
    constexpr std::ptrdiff_t shortest = 4;
    constexpr double even = 0.4;
    const Rim rim = FindRim(page, region, sheet, sharpRim);
    const auto same = std::count_if(rim.ratios.begin(), rim.ratios.end(), [](float ratio) {
        constexpr float darkest = 0.97f;
        return ratio >= darkest && ratio <= 1 / darkest;
    });
    return same >= shortest &&
           static_cast<double>(same) >= even * static_cast<double>(rim.cells.size()) &&
           !IsTinted(rim, 1);
}

// As the pale parts of photographs do: paper ends at an edge, or goes on in the shadow.
bool FadesIntoColours(const PageCells &page, const Region &region)
{
    constexpr int beside = 2, sameTint = 24; // cells, and of 255
    constexpr double sameLight = 0.1, most = 0.35;
    const cv::Rect inside({}, page.brightness.size());
    cv::Mat own = cv::Mat::zeros(inside.size(), CV_8U);
    AddRegion(region, own);
    int rim = 0, fading = 0;
    for (const cv::Point &cell : region)
        for (const cv::Point &step :
             {cv::Point(1, 0), cv::Point(-1, 0), cv::Point(0, 1), cv::Point(0, -1)}) {
            const cv::Point next = cell + step, in = cell - beside * step,
                            out = cell + beside * step;
            if (!inside.contains(next) || own.at<uchar>(next))
                continue;
            rim++;
            if (!inside.contains(in) || !inside.contains(out) ||
                page.isPaperColour.at<uchar>(next) || page.isPaperColour.at<uchar>(out))
                continue;
            const int before = page.brightness.at<uchar>(in),
                      after = page.brightness.at<uchar>(out);
            const cv::Vec3i tint =
                cv::Vec3i(page.tint.at<cv::Vec3b>(out)) - cv::Vec3i(page.tint.at<cv::Vec3b>(in));
            fading += std::abs(after - before) < sameLight * before &&
                      cv::norm(tint, cv::NORM_INF) < sameTint;
        }
    return fading > most * rim;
}

// A shadow takes an even share of the light all along its rim.
bool IsInOtherLight(const PageCells &page, const Region &region, const cv::Mat &sheet)
{
    constexpr size_t shortest = 12, shortestFromEdge = 8; // there is little paper around a frame
    constexpr float darkest = 0.33f, samePaper = 0.97f;
    constexpr double even = 0.4, evenUnderTwoShadows = 0.2;
    const Rim rim = FindRim(page, region, sheet, sharpRim);
    const Rim::EvenPart part = rim.FindEvenPart();
    const double leastEven = CutsThroughLetters(rim) ? evenUnderTwoShadows : even;
    if (part.cells.size() < (ReachesEdge(region, sheet.size()) ? shortestFromEdge : shortest) ||
        part.ratio < darkest ||
        static_cast<double>(part.cells.size()) < leastEven * static_cast<double>(rim.cells.size()))
        return false;
    if (IsTinted(rim, part.ratio) || FadesIntoColours(page, region))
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
    constexpr float darkestShadow = 0.33f, sameLight = 0.88f;
    constexpr double largeShadow = 0.1, smallRow = 0.002;
    auto found = paper.end();
    float brightest = 0;
    for (auto region = paper.begin(); region != paper.end(); region++) {
        if (!IsLarge(*region, sheet, smallRow) ||
            FindRim(page, *region, sheet, sharpRim).cells.size() >= shortest)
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
    const auto brightest = FindBrightest(page, paper);
    AddRegion(*brightest, sheet);
    paper.erase(brightest);
    // What surely belongs to the sheet comes first, then the largest: it shows what the others are.
    std::sort(paper.begin(), paper.end(),
              [](const Region &a, const Region &b) { return a.size() > b.size(); });
    const auto join = [&](std::vector<Region>::iterator found) {
        if (found == paper.end())
            return false;
        AddRegion(*found, sheet);
        paper.erase(found);
        return true;
    };
    const auto joinSameLight = [&] {
        const auto joined = std::remove_if(paper.begin(), paper.end(), [&](const Region &region) {
            const bool belongs = IsSameInSameLight(page, region, sheet);
            if (belongs)
                AddRegion(region, sheet);
            return belongs;
        });
        const bool isGrowing = joined != paper.end();
        paper.erase(joined, paper.end());
        return isGrowing;
    };
    while (joinSameLight() ||
           join(std::find_if(
               paper.begin(), paper.end(),
               [&](const Region &region) { return IsInOtherLight(page, region, sheet); })) ||
           join(FindBeyondBand(page, paper, sheet))) {
    }
    ShowStep("sheet", sheet);
    return sheet;
}
