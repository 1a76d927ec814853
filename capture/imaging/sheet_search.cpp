#include "capture/imaging/sheet_search.h"

#include "capture/imaging/overhangs.h"
#include "capture/imaging/steps.h"
#include "capture/imaging/straight_lines.h"

#include <opencv2/imgproc.hpp>

#include <algorithm>
#include <cmath>

namespace
{

constexpr size_t mostLines = 90;
constexpr size_t mostParallels = 16;
constexpr size_t mostDirections = 4;
constexpr size_t mostSheets = 4;
constexpr double skew = 7;          // degrees, of sides that a camera sees aslant
constexpr double shortestSide = 12; // pixels

// How a side is judged: each pixel of edge counts for it, each gap and each pixel of edge that goes
// on beyond its ends against it.
constexpr double gapCost = 0.6;
constexpr double strengthGain = 0.3;    // for an edge as strong as white paper's on a dark desk
constexpr double wayToBorderCost = 0.4; // of the side's length, when its edge goes on to the border
constexpr double leastSeen = 0.6;       // of a sheet's outline
constexpr double leastSeenOfSide = 0.25;
// The grain of a desk offers many a rectangle beside a sheet: other sheets must be clearer.
constexpr double leastSeenBesideOthers = 0.6;
constexpr double leastContrast = 18;
constexpr double longestTail = 0.15; // of a side's length, by what its edge goes on for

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
    std::vector<std::vector<double>> crossings(lines.size());
    for (size_t i = 0; i < lines.size(); i++)
        for (const StraightLine &other : lines) {
            if (std::abs(lines[i].Normal().cross(other.Normal())) < leastTurn)
                continue;
            const cv::Point2d at = lines[i].Cross(other);
            if (other.RunsThrough(other.PositionOf(at)))
                crossings[i].push_back(lines[i].PositionOf(at));
        }
    for (size_t i = 0; i < lines.size(); i++)
        lines[i].DropEdge(crossings[i], reach);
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

// Part of a line that may be the side of a sheet.
struct Side
{
    float length = 0;
    float seen = 0;   // of its edge
    float beyond = 0; // what its edge goes on for beyond its ends
    float score = 0;
};

Side JudgeSide(const StraightLine &line, double from, double to)
{
    if (from > to)
        std::swap(from, to);
    const double length = to - from, seen = line.EdgeBetween(from, to);
    double beyond = 0, cost = 0;
    const auto addBeyond = [&](double goesOn, double room) {
        beyond += goesOn;
        if (room > 3)
            cost += wayToBorderCost * length * std::min(1.0, goesOn / room);
    };
    addBeyond(line.EdgeBeyond(from, false), from - line.First() - 3);
    addBeyond(line.EdgeBeyond(to, true), line.Last() - to - 3);
    return {static_cast<float>(length), static_cast<float>(seen), static_cast<float>(beyond),
            static_cast<float>(seen + strengthGain * line.StrengthBetween(from, to) -
                               gapCost * (length - seen) - beyond - cost)};
}

// Whether a stretch of the line is the edge of a thing, not a streak in the desk's grain: the
// colours on either side differ.
bool IsClearEdge(const StraightLine &line, double from, double to)
{
    if (from > to)
        std::swap(from, to);
    return line.EdgeBetween(from, to) >= leastSeenBesideOthers * (to - from) &&
           cv::norm(line.StepBetween(from, to), cv::NORM_INF) >= leastContrast;
}

std::vector<cv::Point2f> OutlineOf(const Sheet &sheet)
{
    return {sheet.corners.begin(), sheet.corners.end()};
}

bool Overlap(const Sheet &a, const Sheet &b)
{
    std::vector<cv::Point2f> shared;
    const double area = cv::intersectConvexConvex(OutlineOf(a), OutlineOf(b), shared);
    return area > 0.02 * std::min(cv::contourArea(OutlineOf(a)), cv::contourArea(OutlineOf(b)));
}

// Lines that run alike, and every part of them between two lines that cross them.
struct Parallels
{
    std::vector<const StraightLine *> lines;
    std::vector<std::vector<double>> crossings; // of each line with each crossing one
    std::vector<Side> sides;

    Parallels(const std::vector<StraightLine> &all, double direction)
    {
        for (const StraightLine &line : all)
            if (TurnBetween(line.Angle(), direction, 180) <= skew && lines.size() < mostParallels)
                lines.push_back(&line);
    }

    void CrossWith(const Parallels &others)
    {
        for (const StraightLine *line : lines) {
            crossings.emplace_back();
            for (const StraightLine *other : others.lines)
                crossings.back().push_back(line->PositionOf(line->Cross(*other)));
        }
    }

    void JudgeSides()
    {
        const size_t count = crossings.empty() ? 0 : crossings.front().size();
        sides.assign(lines.size() * count * count, {});
        for (size_t i = 0; i < lines.size(); i++)
            for (size_t a = 0; a < count; a++)
                for (size_t b = a + 1; b < count; b++)
                    sides[(i * count + a) * count + b] =
                        JudgeSide(*lines[i], crossings[i][a], crossings[i][b]);
    }

    const Side &SideOf(size_t line, size_t from, size_t to) const
    {
        const size_t count = crossings.front().size();
        return sides[(line * count + from) * count + to];
    }
};

// All rectangles whose sides run in one direction or across it.
class Grid
{
public:
    Grid(const std::vector<StraightLine> &lines, double direction)
        : m_across(lines, direction), m_along(lines, direction + 90)
    {
        m_across.CrossWith(m_along);
        m_along.CrossWith(m_across);
        m_across.JudgeSides();
        m_along.JudgeSides();
    }

    // Writes the sheet when its score is better than the given one and it lies beside the known.
    void FindBest(const std::vector<Sheet> &known, double &bestScore, Sheet &best) const
    {
        std::array<size_t, 4> sides{};
        double score = bestScore;
        for (size_t a = 0; a < m_across.lines.size(); a++)
            for (size_t b = a + 1; b < m_across.lines.size(); b++)
                for (size_t c = 0; c < m_along.lines.size(); c++)
                    for (size_t d = c + 1; d < m_along.lines.size(); d++) {
                        const double own = ScoreOf(a, b, c, d);
                        if (own <= score || !LiesBeside(known, a, b, c, d))
                            continue;
                        score = own;
                        sides = {a, b, c, d};
                    }
        if (score <= bestScore)
            return;
        bestScore = score;
        const auto [a, b, c, d] = sides;
        best = SheetBetween(a, b, c, d);
    }

private:
    std::array<const Side *, 4> SidesBetween(size_t a, size_t b, size_t c, size_t d) const
    {
        return {&m_across.SideOf(a, c, d), &m_across.SideOf(b, c, d), &m_along.SideOf(c, a, b),
                &m_along.SideOf(d, a, b)};
    }

    // Below 0 when the four lines are no outline at all.
    double ScoreOf(size_t a, size_t b, size_t c, size_t d) const
    {
        const std::array<const Side *, 4> sides = SidesBetween(a, b, c, d);
        const double score = sides[0]->score + sides[1]->score + sides[2]->score + sides[3]->score;
        return score > 0 && IsOutline(sides) ? score : -1;
    }

    bool LiesBeside(const std::vector<Sheet> &known, size_t a, size_t b, size_t c, size_t d) const
    {
        if (known.empty())
            return true;
        const Sheet sheet = SheetBetween(a, b, c, d);
        return IsClearOutline(a, b, c, d) &&
               std::none_of(known.begin(), known.end(),
                            [&sheet](const Sheet &other) { return Overlap(sheet, other); });
    }

    static bool IsOutline(const std::array<const Side *, 4> &sides)
    {
        float length = 0, seen = 0;
        for (const Side *side : sides) {
            length += side->length;
            seen += side->seen;
            if (side->length < shortestSide || side->seen < leastSeenOfSide * side->length)
                return false;
        }
        return seen >= leastSeen * length;
    }

    static bool IsClearSide(const Parallels &group, size_t line, size_t from, size_t to)
    {
        const std::vector<double> &crossings = group.crossings[line];
        const Side &side = group.SideOf(line, std::min(from, to), std::max(from, to));
        return side.beyond < longestTail * side.length &&
               IsClearEdge(*group.lines[line], crossings[from], crossings[to]);
    }

    bool IsClearOutline(size_t a, size_t b, size_t c, size_t d) const
    {
        return IsClearSide(m_across, a, c, d) && IsClearSide(m_across, b, c, d) &&
               IsClearSide(m_along, c, a, b) && IsClearSide(m_along, d, a, b);
    }

    Sheet SheetBetween(size_t a, size_t b, size_t c, size_t d) const
    {
        const auto corner = [this](size_t across, size_t along) {
            return cv::Point2f(m_across.lines[across]->Cross(*m_along.lines[along]));
        };
        return {{corner(a, c), corner(a, d), corner(b, d), corner(b, c)}, {}};
    }

    Parallels m_across, m_along;
};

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

} // namespace

std::vector<Sheet> FindSheets(const cv::Mat &picture)
{
    cv::Mat clean;
    cv::morphologyEx(picture, clean, cv::MORPH_CLOSE, cv::Mat::ones(3, 3, CV_8U));
    cv::morphologyEx(clean, clean, cv::MORPH_OPEN, cv::Mat::ones(5, 5, CV_8U));
    cv::medianBlur(clean, clean, 5);
    ShowStep("without writing", clean);
    const LineFinder finder(clean);
    std::vector<StraightLine> lines = finder.Find(mostLines);
    DropPatterns(lines);
    std::vector<Grid> grids;
    for (const double direction : MainDirections(lines))
        grids.emplace_back(lines, direction);

    std::vector<Sheet> sheets;
    while (sheets.size() < mostSheets) {
        double score = 0;
        Sheet best;
        for (const Grid &grid : grids)
            grid.FindBest(sheets, score, best);
        if (score <= 0)
            break;
        sheets.push_back(best);
    }
    for (Sheet &sheet : sheets)
        Refine(sheet, finder);
    if (!sheets.empty())
        sheets.front().overhangs = FindOverhangs(clean, sheets.front());
    return sheets;
}
