#include "capture/imaging/light/page_regions.h"

#include "capture/imaging/basics/steps.h"

#include <opencv2/imgproc.hpp>

#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <optional>

namespace
{

const std::array<cv::Point, 4> fourWays{{{1, 0}, {-1, 0}, {0, 1}, {0, -1}}};

bool IsClose(uchar a, uchar b)
{
    constexpr float maxStep = 0.05f; // between neighbouring cells under a soft rim
    return std::abs(a - b) <= maxStep * static_cast<float>(b) + 1;
}

// The neighbour on that way. Where that is even print outside the mask, as the rows of a table are:
// the first cell behind it, and not one in it that looks like paper.
cv::Point NextCell(const PageCells &page, const cv::Mat &mask, const cv::Mat &steps, cv::Point from,
                   cv::Point way)
{
    constexpr int widestRow = 10;
    const cv::Rect inside({}, mask.size());
    const cv::Point neighbour = from + way;
    int crossed = 0; // of the row's edges
    for (cv::Point cell = neighbour; cell != neighbour + widestRow * way && inside.contains(cell);
         cell += way) {
        crossed += steps.at<uchar>(cell) && !steps.at<uchar>(cell - way);
        if (mask.at<uchar>(cell))
            return crossed == 1 ? neighbour : cell;
        if (!IsClose(page.brightness.at<uchar>(cell), page.brightness.at<uchar>(neighbour)))
            break;
    }
    return neighbour;
}

// A step between two even parts: soft shadows change before and behind it as well.
template <int Channels>
bool IsSharpStep(const uchar *cell, std::ptrdiff_t way, int least)
{
    for (int i = 0; i < Channels; i++, cell++) {
        const int step = std::abs(cell[way] - cell[-way]);
        if (step < least)
            continue;
        const int around =
            std::abs(cell[2 * way] - cell[way]) + std::abs(cell[-way] - cell[-2 * way]);
        if (2 * around < step && 3 * std::abs(cell[3 * way] - cell[-3 * way]) < 4 * step)
            return true;
    }
    return false;
}

// Closes the gaps where something written hides an edge, and wider ones in long straight edges.
// Those are made a little longer: they shall meet at corners.
void CloseGaps(cv::Mat &edges, cv::Point along)
{
    constexpr int gap = 7, longEdge = 13, corner = 2;
    const auto line = [&along](int length) {
        return cv::Mat::ones(along.y * (length - 1) + 1, along.x * (length - 1) + 1, CV_8U);
    };
    cv::Mat straight;
    cv::morphologyEx(edges, edges, cv::MORPH_CLOSE, line(gap));
    cv::erode(edges, straight, line(longEdge));
    cv::dilate(straight, straight, line(2 * longEdge - 1));
    cv::erode(straight, straight, line(longEdge - 2 * corner));
    edges |= straight;
}

Region Turned(Region cells, float slope)
{
    for (cv::Point &cell : cells)
        cell = {cvRound(cell.x + slope * cell.y), cvRound(cell.y - slope * cell.x)};
    return cells;
}

// Of the upright and level lines that most of these cells lie on: the page may lie slightly askew.
float SlopeOf(const Region &rim)
{
    constexpr int steepest = 7; // of a hundred
    float best = 0;
    size_t most = 0;
    for (int i = 0; i <= 2 * steepest; i++) {
        const float slope = (i % 2 ? -0.01f : 0.01f) * static_cast<float>((i + 1) / 2);
        const Region turned = Turned(rim, slope);
        const cv::Rect box = cv::boundingRect(turned);
        std::vector<size_t> columns(static_cast<size_t>(box.width)),
            rows(static_cast<size_t>(box.height));
        size_t alike = 0;
        for (const cv::Point &cell : turned)
            alike += columns[static_cast<size_t>(cell.x - box.x)]++ +
                     rows[static_cast<size_t>(cell.y - box.y)]++;
        if (alike > most) {
            most = alike;
            best = slope;
        }
    }
    return best;
}

// Whether the light changes across most of a level line.
bool IsUneven(const cv::Mat &brightness, cv::Range line, int y)
{
    constexpr float least = 0.04f, mostly = 0.6f;
    int uneven = 0;
    for (int x = line.start; x < line.end; x++) {
        const auto [darkest, brightest] =
            std::minmax({brightness.at<uchar>(y - 6, x), brightness.at<uchar>(y - 3, x),
                         brightness.at<uchar>(y + 3, x), brightness.at<uchar>(y + 6, x)});
        uneven += brightest - darkest > least * static_cast<float>(brightest) + 1;
    }
    return static_cast<float>(uneven) >= mostly * static_cast<float>(line.size());
}

// What lies between two long level edges at the same height, or between one and the upright edge at
// its end, where it is uneven.
cv::Mat GapsIn(const cv::Mat &level, const cv::Mat &upright, const cv::Mat &brightness)
{
    constexpr int longEdge = 15, shortest = 3, border = 6; // cells
    constexpr int widest = 100, widestToEnd = 40;
    cv::Mat edges, ends, gaps = cv::Mat::zeros(level.size(), CV_8U);
    cv::dilate(level, edges, cv::Mat::ones(3, 1, CV_8U));
    cv::morphologyEx(edges, edges, cv::MORPH_OPEN, cv::Mat::ones(1, longEdge, CV_8U));
    cv::morphologyEx(upright, ends, cv::MORPH_OPEN, cv::Mat::ones(shortest, 1, CV_8U));
    for (int y = border; y < level.rows - border; y++) {
        const uchar *isEdge = edges.ptr(y), *isEnd = ends.ptr(y);
        for (int x = 0, last = -widest; x < level.cols; x++) {
            if (!isEdge[x] && !isEnd[x])
                continue;
            const cv::Range gap(last + 1, x);
            const int edgesBeside = (isEdge[x] != 0) + (last >= 0 && isEdge[last] != 0);
            if (gap.size() > 0 && edgesBeside > 0 &&
                gap.size() < (edgesBeside == 2 ? widest : widestToEnd) &&
                IsUneven(brightness, gap, y))
                gaps.row(y).colRange(gap).setTo(255);
            last = x;
        }
    }
    cv::erode(gaps, gaps, cv::Mat::ones(2, 1, CV_8U));
    return gaps;
}

// The edges of rows and panels vanish under the soft rim of a shadow, but run on there.
cv::Mat EdgesUnderRims(const cv::Mat &upright, const cv::Mat &level, const cv::Mat &brightness)
{
    constexpr int room = 24;
    Region cells;
    cv::findNonZero(upright | level, cells);
    if (cells.empty())
        return level;
    constexpr size_t enough = 1000;
    Region some;
    for (size_t i = 0; i < cells.size(); i += 1 + cells.size() / enough)
        some.push_back(cells[i]);
    const float slope = SlopeOf(some);
    const cv::Matx23f turn(1, slope, room, -slope, 1, room);
    const cv::Size size(level.cols + 2 * room, level.rows + 2 * room);
    const auto turned = [&](const cv::Mat &mask) {
        cv::Mat result;
        cv::warpAffine(mask, result, turn, size, cv::INTER_NEAREST, cv::BORDER_REPLICATE);
        return result;
    };
    const cv::Mat light = turned(brightness), rows = turned(level), columns = turned(upright);
    cv::Mat edges = GapsIn(rows, columns, light) | GapsIn(columns.t(), rows.t(), light.t()).t();
    cv::warpAffine(edges, edges, turn, level.size(), cv::INTER_NEAREST | cv::WARP_INVERSE_MAP);
    return edges;
}

// The edges of print, and the rims of sharp shadows. Straight ones are closed where something
// written hides them.
cv::Mat FindSharpSteps(const PageCells &page)
{
    constexpr int room = 3, leastPercent = 3;
    constexpr int leastTint = 5, darkNoise = 1000; // of 255: tints are rough in the dark
    cv::Mat brightness, tint;
    cv::medianBlur(page.tint, tint, 3);
    cv::copyMakeBorder(page.brightness, brightness, room, room, room, room, cv::BORDER_REPLICATE);
    cv::copyMakeBorder(tint, tint, room, room, room, room, cv::BORDER_REPLICATE);
    const auto below = static_cast<std::ptrdiff_t>(brightness.step1());
    const auto tintBelow = static_cast<std::ptrdiff_t>(tint.step1());
    cv::Mat upright = cv::Mat::zeros(page.brightness.size(), CV_8U), level = upright.clone();
    for (int y = 0; y < level.rows; y++)
        for (int x = 0; x < level.cols; x++) {
            const uchar *light = brightness.ptr(y + room) + x + room;
            const uchar *colour = tint.ptr(y + room) + (x + room) * 3;
            const int least = 2 + *light * leastPercent / 100;
            const int leastColour = leastTint + darkNoise / std::max<int>(*light, 1);
            if (IsSharpStep<1>(light, 1, least) || IsSharpStep<3>(colour, 3, leastColour))
                upright.at<uchar>(y, x) = 255;
            if (IsSharpStep<1>(light, below, least) ||
                IsSharpStep<3>(colour, tintBelow, leastColour))
                level.at<uchar>(y, x) = 255;
        }
    CloseGaps(upright, {0, 1});
    CloseGaps(level, {1, 0});
    cv::Mat isPlain; // pictures hold other colours
    cv::erode(page.isPaperColour, isPlain, cv::Mat::ones(3, 3, CV_8U));
    const cv::Mat steps =
        upright | level | EdgesUnderRims(upright & isPlain, level & isPlain, page.brightness);
    ShowStep("sharp steps", steps);
    return steps;
}

Region GrowRegion(const PageCells &page, const cv::Mat &mask, const cv::Mat &steps, cv::Point start,
                  cv::Mat &isLeft)
{
    const cv::Rect inside({}, mask.size());
    Region region{start};
    isLeft.at<uchar>(start) = 0;
    for (size_t next = 0; next < region.size(); next++) {
        const cv::Point from = region[next];
        for (const cv::Point &way : fourWays) {
            const cv::Point to = NextCell(page, mask, steps, from, way);
            if (!inside.contains(to) || !isLeft.at<uchar>(to) ||
                !IsClose(page.brightness.at<uchar>(to), page.brightness.at<uchar>(from)))
                continue;
            isLeft.at<uchar>(to) = 0;
            region.push_back(to);
        }
    }
    return region;
}

// The first cell of the sheet on that way.
std::optional<cv::Point> FindSheet(const cv::Mat &sheet, cv::Point cell, cv::Point step, int reach)
{
    const cv::Rect inside({}, sheet.size());
    for (int i = 0; i < reach; i++) {
        cell += step;
        if (!inside.contains(cell))
            break;
        if (sheet.at<uchar>(cell))
            return cell;
    }
    return std::nullopt;
}

bool IsLettered(const PageCells &page, cv::Point cell)
{
    return cv::Rect({}, page.isLettered.size()).contains(cell) && page.isLettered.at<uchar>(cell);
}

bool IsSurrounded(const cv::Mat &mask, cv::Point cell)
{
    if (cell.x == 0 || cell.y == 0 || cell.x == mask.cols - 1 || cell.y == mask.rows - 1)
        return false;
    const uchar *at = mask.ptr(cell.y) + cell.x;
    return at[-1] && at[1] && *(at - mask.step) && *(at + mask.step);
}

// Beyond the rim, a cell that lies partly in the dark looks written anyway.
bool IsWrittenAcross(const PageCells &page, cv::Point cell, cv::Point beyond, cv::Point step)
{
    return IsLettered(page, cell - step) && IsLettered(page, cell) &&
           IsLettered(page, beyond + step);
}

// How much of a rim lies on few upright or level lines.
double ShareOnUprightLines(Region cells)
{
    constexpr int lines = 4;
    const size_t all = cells.size();
    for (int i = 0; i < lines && !cells.empty(); i++) {
        std::map<std::pair<bool, int>, size_t> counts; // by direction and place
        for (const cv::Point &cell : cells) {
            counts[{false, cell.x}]++;
            counts[{true, cell.y}]++;
        }
        const auto longest =
            std::max_element(counts.begin(), counts.end(),
                             [](const auto &a, const auto &b) { return a.second < b.second; });
        const auto [isLevel, place] = longest->first;
        const auto isOnLine = [isLevel = isLevel, place = place](const cv::Point &cell) {
            return std::abs((isLevel ? cell.y : cell.x) - place) <= 1;
        };
        cells.erase(std::remove_if(cells.begin(), cells.end(), isOnLine), cells.end());
    }
    return all == 0 ? 0 : 1 - static_cast<double>(cells.size()) / static_cast<double>(all);
}

} // namespace

std::vector<Region> FindRegions(const PageCells &page, const cv::Mat &mask, size_t fewestCells)
{
    std::vector<Region> regions;
    const cv::Mat steps = FindSharpSteps(page);
    cv::Mat isLeft = mask & ~steps;
    for (int y = 0; y < mask.rows; y++)
        for (int x = 0; x < mask.cols; x++) {
            if (!isLeft.at<uchar>(y, x))
                continue;
            Region region = GrowRegion(page, mask, steps, {x, y}, isLeft);
            if (region.size() >= fewestCells)
                regions.push_back(std::move(region));
        }
    return regions;
}

void AddRegion(const Region &region, cv::Mat &mask, uchar value)
{
    for (const cv::Point &cell : region)
        mask.at<uchar>(cell) = value;
}

Region HullOf(const Region &region, cv::Size page)
{
    cv::Mat mask = cv::Mat::zeros(page, CV_8U);
    Region corners, hull;
    cv::convexHull(region, corners);
    cv::fillConvexPoly(mask, corners, 255);
    cv::findNonZero(mask, hull);
    return hull;
}

cv::Size BoxOf(const Region &region, const Region &rim)
{
    return cv::boundingRect(Turned(region, SlopeOf(rim))).size();
}

Rim FindRim(const PageCells &page, const Region &region, const cv::Mat &sheet, int reach)
{
    const cv::Rect inside({}, sheet.size());
    cv::Mat own = cv::Mat::zeros(sheet.size(), CV_8U);
    AddRegion(region, own);
    Rim rim;
    for (const cv::Point &cell : region) {
        if (IsSurrounded(own, cell)) // as most are
            continue;
        for (const cv::Point &step : fourWays) {
            if (!inside.contains(cell + step) || own.at<uchar>(cell + step))
                continue;
            const std::optional<cv::Point> beyond = FindSheet(sheet, cell, step, reach);
            if (!beyond)
                continue;
            const float light = page.brightness.at<uchar>(*beyond);
            rim.cells.push_back(cell);
            rim.ratios.push_back(page.brightness.at<uchar>(cell) / std::max(light, 1.0f));
            rim.crossed += IsWrittenAcross(page, cell, *beyond, step);
            break;
        }
    }
    return rim;
}

Rim::EvenPart Rim::FindEvenPart() const
{
    constexpr float spread = 1.12f;
    std::vector<float> sorted = ratios;
    std::sort(sorted.begin(), sorted.end());
    float lowest = 0;
    std::ptrdiff_t most = 0;
    for (auto from = sorted.begin(); from != sorted.end(); from++) {
        const auto to = std::upper_bound(from, sorted.end(), *from * spread);
        if (to - from > most) {
            most = to - from;
            lowest = *from;
        }
    }
    EvenPart part;
    for (size_t i = 0; i < cells.size(); i++)
        if (ratios[i] >= lowest && ratios[i] <= lowest * spread) {
            part.cells.push_back(cells[i]);
            part.ratio += ratios[i];
        }
    part.ratio /= std::max(static_cast<float>(part.cells.size()), 1.0f);
    return part;
}

bool EndsAtBox(const Region &region, const Region &rim)
{
    constexpr double onLines = 0.9, leastOfSides = 0.15;
    const float slope = SlopeOf(rim);
    const cv::Rect box = cv::boundingRect(Turned(region, slope));
    return static_cast<double>(rim.size()) >= leastOfSides * 2 * (box.width + box.height) &&
           ShareOnUprightLines(Turned(rim, slope)) >= onLines;
}
