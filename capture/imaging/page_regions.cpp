#include "capture/imaging/page_regions.h"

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
    constexpr float maxStep = 0.04f; // between neighbouring cells under a soft rim
    return std::abs(a - b) <= maxStep * static_cast<float>(b) + 1;
}

// The neighbour on that way. Where that is even print outside the mask, as the rows of a table are:
// the first cell behind it.
cv::Point NextCell(const PageCells &page, const cv::Mat &mask, cv::Point from, cv::Point step)
{
    constexpr int widestRow = 10;
    const cv::Rect inside({}, mask.size());
    const cv::Point neighbour = from + step;
    cv::Point cell = neighbour;
    for (int i = 0; i < widestRow && inside.contains(cell); i++, cell += step) {
        if (mask.at<uchar>(cell))
            return cell;
        if (!IsClose(page.brightness.at<uchar>(cell), page.brightness.at<uchar>(neighbour)))
            break;
    }
    return neighbour;
}

Region GrowRegion(const PageCells &page, const cv::Mat &mask, cv::Point start, cv::Mat &isLeft)
{
    const cv::Rect inside({}, mask.size());
    Region region{start};
    isLeft.at<uchar>(start) = 0;
    for (size_t next = 0; next < region.size(); next++) {
        const cv::Point from = region[next];
        for (const cv::Point &step : fourWays) {
            const cv::Point to = NextCell(page, mask, from, step);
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

bool IsWritten(const PageCells &page, cv::Point cell)
{
    return cv::Rect({}, page.isWritten.size()).contains(cell) && page.isWritten.at<uchar>(cell);
}

bool IsWrittenBehind(const PageCells &page, cv::Point cell, cv::Point step)
{
    return IsWritten(page, cell + step) || IsWritten(page, cell + step * 2);
}

// Beyond the rim, a cell that lies partly in the dark looks written anyway.
bool IsWrittenAcross(const PageCells &page, cv::Point cell, cv::Point beyond, cv::Point step)
{
    return IsWritten(page, cell - step) && IsWritten(page, cell) && IsWritten(page, beyond + step);
}

} // namespace

std::vector<Region> FindRegions(const PageCells &page, const cv::Mat &mask, size_t fewestCells)
{
    std::vector<Region> regions;
    cv::Mat isLeft = mask.clone();
    for (int y = 0; y < mask.rows; y++)
        for (int x = 0; x < mask.cols; x++) {
            if (!isLeft.at<uchar>(y, x))
                continue;
            Region region = GrowRegion(page, mask, {x, y}, isLeft);
            if (region.size() >= fewestCells)
                regions.push_back(std::move(region));
        }
    return regions;
}

void AddRegion(const Region &region, cv::Mat &mask)
{
    for (const cv::Point &cell : region)
        mask.at<uchar>(cell) = 255;
}

Rim FindRim(const PageCells &page, const Region &region, const cv::Mat &sheet, int reach)
{
    const cv::Rect inside({}, sheet.size());
    cv::Mat own = cv::Mat::zeros(sheet.size(), CV_8U);
    AddRegion(region, own);
    Rim rim;
    for (const cv::Point &cell : region)
        for (const cv::Point &step : fourWays) {
            if (!inside.contains(cell + step) || own.at<uchar>(cell + step))
                continue;
            const std::optional<cv::Point> beyond = FindSheet(sheet, cell, step, reach);
            if (!beyond)
                continue;
            const float light = page.brightness.at<uchar>(*beyond);
            rim.cells.push_back(cell);
            rim.ratios.push_back(page.brightness.at<uchar>(cell) / std::max(light, 1.0f));
            rim.written +=
                IsWrittenBehind(page, cell, -step) && IsWrittenBehind(page, *beyond, step);
            rim.crossed += IsWrittenAcross(page, cell, *beyond, step);
            break;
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
    EvenPart part{lowest * (1 + spread) / 2, {}};
    for (size_t i = 0; i < cells.size(); i++)
        if (ratios[i] >= lowest && ratios[i] <= lowest * spread)
            part.cells.push_back(cells[i]);
    return part;
}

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
