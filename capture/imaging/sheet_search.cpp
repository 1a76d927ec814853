#include "capture/imaging/sheet_search.h"

#include "capture/imaging/desk_colours.h"
#include "capture/imaging/laid_on_mat.h"
#include "capture/imaging/line_finder.h"
#include "capture/imaging/mapped_overhangs.h"
#include "capture/imaging/mapped_sheet.h"
#include "capture/imaging/overhangs.h"
#include "capture/imaging/picture_tools.h"
#include "capture/imaging/sheet_end.h"
#include "capture/imaging/sheet_extent.h"
#include "capture/imaging/sheet_grid.h"
#include "capture/imaging/steps.h"

#include <opencv2/imgproc.hpp>

#include <algorithm>
#include <cmath>

namespace
{

constexpr size_t mostLines = 90;
constexpr size_t mostDirections = 4;
constexpr size_t mostSheets = 4;
constexpr double skew = 7; // degrees, of sides that a camera sees aslant
// By how much one sheet must agree better with the map to take another's place.
constexpr double leastGain = 0.03;

double TurnBetween(double a, double b, double period)
{
    return std::abs(std::remainder(a - b, period));
}

// A sheet's edge ends whatever lies below it. What runs on across a line belongs to a pattern, and
// so does the line there.
void DropPatterns(std::vector<StraightLine> &lines)
{
    constexpr double leastTurn = 0.3; // sine of the angle between two lines
    constexpr double reach = 15;      // pixels
    constexpr double longerThanFingers = 130;
    std::vector<std::vector<double>> crossings(lines.size());
    for (size_t i = 0; i < lines.size(); i++)
        for (const StraightLine &other : lines) {
            if (other.Length() < longerThanFingers ||
                std::abs(lines[i].Normal().cross(other.Normal())) < leastTurn)
                continue;
            const cv::Point2d at = lines[i].Cross(other);
            if (other.RunsThrough(other.PositionOf(at)))
                crossings[i].push_back(lines[i].PositionOf(at));
        }
    for (size_t i = 0; i < lines.size(); i++)
        lines[i].DropEdge(crossings[i], reach);
}

// Boards, stripes and table cloths have edges from border to border. They could be those of a sheet
// that runs out of the picture.
bool IsDeskPatterned(const std::vector<StraightLine> &lines)
{
    constexpr int mostEndless = 6;
    const auto isEndless = [](const StraightLine &line) {
        return line.Length() > 0.6 * (line.Last() - line.First());
    };
    return std::count_if(lines.begin(), lines.end(), isEndless) > mostEndless;
}

// The directions in which most lines run, or run across.
std::vector<double> MainDirections(const std::vector<StraightLine> &lines)
{
    std::vector<const StraightLine *> rest;
    for (const StraightLine &line : lines)
        rest.push_back(&line);
    std::vector<double> found;
    while (found.size() < mostDirections && !rest.empty()) {
        std::array<double, 90> strengths{};
        for (const StraightLine *line : rest) {
            const int direction = (cvRound(line->Angle()) + 360) % 90;
            for (int i = -4; i <= 4; i++)
                strengths[(direction + i + 90) % 90] += line->Strength() * (5 - std::abs(i));
        }
        const double best = static_cast<double>(
            std::max_element(strengths.begin(), strengths.end()) - strengths.begin());
        found.push_back(best);
        rest.erase(std::remove_if(rest.begin(), rest.end(),
                                  [best](const StraightLine *line) {
                                      return TurnBetween(line->Angle(), best, 90) <= skew;
                                  }),
                   rest.end());
    }
    return found;
}

bool IsDesk(const cv::Mat &picture, const Sheet &sheet)
{
    cv::Mat region = cv::Mat::zeros(picture.size(), CV_8U);
    FillContour(region, {sheet.corners.begin(), sheet.corners.end()}, 255);
    return IsColouredAsDesk(picture, cv::Mat::zeros(picture.size(), CV_8U), region);
}

SheetCandidate ClearestSheet(const cv::Mat &picture, const std::vector<SheetGrid> &grids,
                             bool isDeskPatterned)
{
    SheetCandidate whole;
    for (const SheetGrid &grid : grids)
        grid.FindWhole({}, whole);
    SheetCandidate best = whole;
    for (const SheetGrid &grid : grids)
        grid.FindCutOff(best);
    const bool isDesk = best.score > whole.score && isDeskPatterned && IsDesk(picture, best.sheet);
    return isDesk ? whole : best;
}

// The clearest outline may be that of a picture on the sheet, or of a mat below it. The map tells
// when another one fits much better, or when there is nothing but print.
void ChooseMapped(const std::vector<SheetGrid> &grids, const PageMap &map, SheetCandidate &best)
{
    constexpr double muchBetter = 0.3, leastAlone = 0.75;
    constexpr double betterThanAll = 0.1; // than the whole picture, which a page may fill
    constexpr double leastAgreement = 0.3;
    SheetCandidate mapped;
    for (const SheetGrid &grid : grids)
        grid.FindMapped(map, mapped);
    const auto agreement = [&map](const SheetCandidate &candidate) {
        return candidate.score > 0 ? map.Agreement(candidate.sheet.corners) : 0;
    };
    // Of a dark or an empty sheet the map may only tell the print.
    const auto isPlainlySeen = [&map](const SheetCandidate &candidate) {
        constexpr double nearlyAll = 0.9;
        return candidate.isClear && map.Enclosed(candidate.sheet.corners) > nearlyAll;
    };
    const double needed = best.score > 0 ? agreement(best) + muchBetter : leastAlone;
    if (agreement(mapped) > std::max(needed, map.Share() + betterThanAll))
        best = mapped;
    else if (agreement(best) < std::max(leastAgreement, map.Share()) && !isPlainlySeen(best))
        best = {};
}

// By how much another outline must fit the map better. One that is clear all around is seldom
// wrong.
double NeededGain(const SheetCandidate &candidate, cv::Size picture)
{
    const cv::Rect2f frame({}, cv::Size2f(picture));
    const std::array<cv::Point2f, 4> &corners = candidate.sheet.corners;
    const bool isInside =
        std::all_of(corners.begin(), corners.end(),
                    [&frame](const cv::Point2f &corner) { return frame.contains(corner); });
    return candidate.isClear && isInside ? 0.3 : 0.1;
}

// Whether a sheet ends at a band or a picture that is printed up to its edge: another outline holds
// more of what belongs to it, and nothing else.
bool LeavesOut(const PageMap &map, const Sheet &sheet, const Sheet &other)
{
    constexpr double certain = 0.93;
    const double agreement = map.Agreement(other.corners);
    return agreement > certain && agreement > map.Agreement(sheet.corners) + leastGain &&
           map.Enclosed(other.corners) > map.Enclosed(sheet.corners) + leastGain;
}

// Moves the corners to where the edges between them cross.
void Refine(Sheet &sheet, const LineFinder &finder)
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
}

cv::Mat WithoutWriting(const cv::Mat &picture)
{
    cv::Mat colour = picture, clean;
    if (picture.channels() == 1)
        cv::cvtColor(picture, colour, cv::COLOR_GRAY2BGR);
    cv::morphologyEx(colour, clean, cv::MORPH_CLOSE, cv::Mat::ones(3, 3, CV_8U));
    cv::morphologyEx(clean, clean, cv::MORPH_OPEN, cv::Mat::ones(5, 5, CV_8U));
    cv::medianBlur(clean, clean, 5);
    ShowStep("without writing", clean);
    return clean;
}

// The sheet that was chosen, if any, and then those that lie beside it.
std::vector<Sheet> WithOthers(const std::vector<SheetGrid> &grids, SheetCandidate best)
{
    std::vector<Sheet> sheets;
    while (best.score > 0) {
        sheets.push_back(best.sheet);
        best = {};
        if (sheets.size() < mostSheets)
            for (const SheetGrid &grid : grids)
                grid.FindWhole(sheets, best);
    }
    return sheets;
}

// What was found may be the mat below the sheet.
void TakeOffMat(const std::vector<SheetGrid> &grids, const LineFinder &finder, cv::Size picture,
                const PageMap &map, Sheet &sheet)
{
    SheetCandidate laidOn;
    for (const SheetGrid &grid : grids)
        grid.FindClear([&](const Sheet &other) { return LiesOnMat(other, sheet, picture, map); },
                       laidOn);
    if (laidOn.score <= 0)
        return;
    sheet = laidOn.sheet;
    Refine(sheet, finder);
}

// Adds what the sheet's clearest edges leave out: printed frames and bands, and papers over it.
void Complete(const cv::Mat &picture, const PageMap &map, Sheet &sheet)
{
    constexpr double roughness = 0.1; // of the map
    Sheet extended = sheet;
    ExtendBeyondPrint(picture, extended);
    if (map.Agreement(extended.corners) > map.Agreement(sheet.corners) - roughness)
        sheet = extended;
    ExtendToMap(picture, map, sheet);
    const Overhangs overhangs = FindOverhangs(picture, sheet, map);
    sheet.overhangs = overhangs.papers;
    const std::vector<cv::Point2f> mapped =
        FindMappedOverhangs(picture, sheet, overhangs.arms, map);
    sheet.overhangs.insert(sheet.overhangs.end(), mapped.begin(), mapped.end());
}

} // namespace

std::vector<Sheet> FindSheets(const cv::Mat &picture, const PageMap &map)
{
    const cv::Mat clean = WithoutWriting(picture);
    const LineFinder finder(clean);
    std::vector<StraightLine> lines = finder.Find(mostLines);
    DropPatterns(lines);
    std::vector<SheetGrid> grids;
    for (const double direction : MainDirections(lines))
        grids.emplace_back(lines, direction, picture.size());

    SheetCandidate best = ClearestSheet(clean, grids, IsDeskPatterned(lines));
    ChooseMapped(grids, map, best);
    std::vector<Sheet> sheets = WithOthers(grids, best);
    for (Sheet &sheet : sheets) {
        EndBeforeBorder(clean, sheet);
        Refine(sheet, finder);
    }
    const double agreement = sheets.empty() ? 0 : map.Agreement(sheets.front().corners);
    if (const std::optional<Sheet> mapped = FindMappedSheet(clean, map, agreement + leastGain))
        if (sheets.empty() ||
            map.Agreement(mapped->corners) > agreement + NeededGain(best, picture.size()) ||
            LeavesOut(map, sheets.front(), *mapped))
            sheets = {*mapped};
    if (!sheets.empty()) {
        TakeOffMat(grids, finder, picture.size(), map, sheets.front());
        Complete(clean, map, sheets.front());
    }
    return sheets;
}
