#include "capture/imaging/paper_light.h"

#include "capture/imaging/geometry.h"
#include "capture/imaging/picture_tools.h"
#include "capture/imaging/soft_shadows.h"
#include "capture/imaging/steps.h"

#include <opencv2/imgproc.hpp>

#include <algorithm>
#include <cmath>

namespace
{

// A cell of 0 has no estimate.
constexpr uchar unknown = 0;

// Smaller cells lose more than half of their width to rounding, and none would count as paper.
constexpr int minCellSide = 3;

cv::Mat FindPaper(const cv::Mat &value)
{
    const int longer = std::max(value.rows, value.cols);
    const int side = static_cast<int>(longer * 0.1 * 0.1 * 0.5) * 2 + 1;
    const cv::Mat background =
        EstimateBackground(value, {0.1, BackgroundSettings::Box, side, 25, 40});
    cv::Mat paper = value > background;
    cv::erode(paper, paper, cv::getStructuringElement(cv::MORPH_RECT, {7, 7}));
    return paper;
}

// The mean brightness of the cell's paper; unknown when less than half of it is paper, or when it
// is darker than paper can be.
uchar MeasureCell(const cv::Mat &value, const cv::Mat &paper, double minCount, int darkestPaper)
{
    int count = 0, sum = 0;
    for (int y = 0; y < value.rows; y++) {
        const uchar *brightness = value.ptr(y);
        const uchar *mask = paper.ptr(y);
        for (int x = 0; x < value.cols; x++) {
            count += mask[x] & 1;
            sum += mask[x] & brightness[x];
        }
    }
    if (count == 0 || count < minCount)
        return unknown;
    const double mean = static_cast<double>(sum) / count;
    return mean < darkestPaper ? unknown : cv::saturate_cast<uchar>(static_cast<int>(mean + 0.5));
}

cv::Mat MeasureGrid(const cv::Mat &value, const cv::Mat &paper, int gridWidth, int darkestPaper)
{
    const int gridHeight = std::max(1, gridWidth * value.rows / value.cols);
    const float cell = static_cast<float>(value.cols) / static_cast<float>(gridWidth);
    const int side = static_cast<int>(cell);
    cv::Mat grid(gridHeight, gridWidth, CV_8U);
    for (int y = 0; y < gridHeight; y++) {
        for (int x = 0; x < gridWidth; x++) {
            const cv::Rect rect =
                cv::Rect(static_cast<int>(static_cast<float>(x) * cell),
                         static_cast<int>(static_cast<float>(y) * cell), side, side) &
                cv::Rect({}, value.size());
            grid.at<uchar>(y, x) =
                MeasureCell(value(rect), paper(rect), cell * cell * 0.5, darkestPaper);
        }
    }
    return grid;
}

// A shadow on paper is gray; what has a colour is a picture.
cv::Mat FindPaleCells(const cv::Mat &picture, cv::Size gridSize)
{
    constexpr double maxSaturation = 0.2;
    cv::Mat cells, range, limit;
    cv::resize(Shrink(picture, 0.2), cells, gridSize, 0, 0, cv::INTER_AREA);
    cv::subtract(BrightestChannel(cells), DarkestChannel(cells), range);
    BrightestChannel(cells).convertTo(limit, CV_8U, maxSaturation);
    return range <= limit;
}

// One row or column of the grid, turned upright.
std::vector<cv::Point> KnownCells(const cv::Mat &line)
{
    std::vector<cv::Point> cells;
    for (int i = 0; i < line.rows; i++)
        if (line.at<uchar>(i, 0) != unknown)
            cells.emplace_back(i, line.at<uchar>(i, 0));
    return cells;
}

// What is clearly darker than both ends of its column is no paper.
void DropDarkCells(cv::Mat &column)
{
    const std::vector<cv::Point> cells = KnownCells(column);
    if (cells.size() < 2)
        return;
    const int limit = std::min(cells.front().y, cells.back().y) - 10;
    for (const cv::Point &cell : cells)
        if (cell.y <= limit)
            column.at<uchar>(cell.x, 0) = unknown;
}

// Replaces the line by a parabola through its known cells, when there are enough of them.
void SmoothLine(cv::Mat &line)
{
    const std::vector<cv::Point> cells = KnownCells(line);
    const int count = static_cast<int>(cells.size());
    if (count < 5 || count < line.rows / 20 || cells.back().x - cells.front().x < line.rows / 3)
        return;
    std::vector<double> light;
    FitPolynomial(cells, light, 2, 0.2f);
    for (int i = 0; i < line.rows; i++)
        line.at<uchar>(i, 0) =
            static_cast<uchar>(std::clamp(PolynomialFunction(light, i), 0.0, 255.0));
}

int NearestKnownColumn(const cv::Mat &grid, int row, int column)
{
    for (int distance = 1; distance < grid.cols; distance++)
        for (int candidate : {column + distance, column - distance})
            if (candidate >= 0 && candidate < grid.cols &&
                grid.at<uchar>(row, candidate) != unknown)
                return candidate;
    return -1;
}

void FillGaps(cv::Mat &grid)
{
    for (int x = 0; x < grid.cols; x++) {
        for (int y = 0; y < grid.rows; y++) {
            const int nearest =
                grid.at<uchar>(y, x) == unknown ? NearestKnownColumn(grid, y, x) : -1;
            if (nearest >= 0)
                grid.col(nearest).copyTo(grid.col(x));
        }
    }
}

void SmoothColumns(cv::Mat &grid)
{
    for (int x = 0; x < grid.cols; x++) {
        cv::Mat column = grid.col(x);
        SmoothLine(column);
    }
}

// Document columns without paper take over their neighbour's light; on other pages the light is
// smoothed along the rows as well.
cv::Mat FitLight(const cv::Mat &measured, EPageType pageType)
{
    cv::Mat light = measured.clone();
    for (int x = 0; x < light.cols; x++) {
        cv::Mat column = light.col(x);
        DropDarkCells(column);
    }
    SmoothColumns(light);
    if (pageType == ePageDocument) {
        FillGaps(light);
        return light;
    }
    light = light.t();
    SmoothColumns(light);
    return light.t();
}

} // namespace

cv::Mat MeasurePaperLight(const cv::Mat &picture, int gridWidth, int minPaperMean,
                          EPageType pageType)
{
    const cv::Mat value = BrightestChannel(picture);
    const cv::Mat paper = FindPaper(value);
    cv::Scalar mean, deviation;
    cv::meanStdDev(value, mean, deviation, paper);
    if (mean[0] < minPaperMean)
        return {};

    const int darkestPaper = static_cast<int>(mean[0] - 2.5 * deviation[0]);
    const int cells = std::clamp(gridWidth, 1, std::max(1, value.cols / minCellSide));
    cv::Mat measured = MeasureGrid(value, paper, cells, darkestPaper);
    cv::Mat grid = FitLight(measured, pageType);
    ShowStep("paper", paper);
    ShowStep("measured light", measured);
    ShowStep("fitted light", grid);
    if (pageType != ePageCard) { // cards are printed with soft tints
        measured.setTo(unknown, ~FindPaleCells(picture, grid.size()) | (grid == unknown));
        FollowSoftShadows(measured, grid);
        ShowStep("light", grid);
    }
    cv::Mat light;
    cv::resize(grid, light, value.size());
    return light;
}
