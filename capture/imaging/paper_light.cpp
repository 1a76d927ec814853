#include "capture/imaging/paper_light.h"

#include "capture/imaging/geometry.h"
#include "capture/imaging/picture_tools.h"
#include "capture/imaging/shadow_rims.h"
#include "capture/imaging/soft_shadows.h"
#include "capture/imaging/steps.h"

#include <opencv2/imgproc.hpp>

#include <algorithm>
#include <array>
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
    constexpr int step = 2; // every other row tells enough
    int count = 0, sum = 0;
    for (int y = 0; y < value.rows; y += step) {
        const uchar *brightness = value.ptr(y);
        const uchar *mask = paper.ptr(y);
        for (int x = 0; x < value.cols; x++) {
            count += mask[x] & 1;
            sum += mask[x] & brightness[x];
        }
    }
    if (count == 0 || count * step < minCount)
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

// What most pixels of a cell stay below: its paper, also where it is written on.
uchar LevelOfPaper(const cv::Mat &cell)
{
    constexpr int step = 3; // a ninth of the pixels tells enough
    std::array<uchar, 256> pixels{};
    size_t count = 0;
    for (int y = 0; y < cell.rows; y += step)
        for (int x = 0; x < cell.cols && count < pixels.size(); x += step)
            pixels[count++] = cell.at<uchar>(y, x);
    const auto level = pixels.begin() + static_cast<std::ptrdiff_t>(count * 4 / 5);
    std::nth_element(pixels.begin(), level, pixels.begin() + static_cast<std::ptrdiff_t>(count));
    return *level;
}

// Beside a sharp rim the shadowed paper is darker than what lies around it, and was taken for ink.
void RecoverCellsAtRims(const cv::Mat &value, cv::Mat &measured)
{
    constexpr double rimStep = 0.15;
    const cv::Mat near = cv::Mat::ones(21, 21, CV_8U);
    cv::Mat known = measured.clone(), darkest, brightest, limit;
    cv::dilate(known, brightest, near);
    known.setTo(255, measured == unknown);
    cv::erode(known, darkest, near);
    brightest.convertTo(limit, CV_8U, 1 - rimStep);
    const cv::Mat isAtRim = (darkest < limit) & (measured == unknown);
    const double across = static_cast<double>(value.cols) / measured.cols;
    const double down = static_cast<double>(value.rows) / measured.rows;
    for (int y = 0; y < measured.rows; y++)
        for (int x = 0; x < measured.cols; x++) {
            if (!isAtRim.at<uchar>(y, x))
                continue;
            const cv::Rect cell =
                cv::Rect(cvFloor(x * across), cvFloor(y * down), cvCeil(across), cvCeil(down)) &
                cv::Rect({}, value.size());
            measured.at<uchar>(y, x) = LevelOfPaper(value(cell));
        }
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

// Coloured cells tell the light only on coloured paper.
void DropColouredCells(cv::Mat &measured, const cv::Mat &pale)
{
    constexpr double whitePaper = 0.4; // of the known cells are pale on it
    const cv::Mat known = measured != unknown;
    if (cv::countNonZero(known & pale) > whitePaper * cv::countNonZero(known))
        measured.setTo(unknown, ~pale);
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

// A page darkens towards a book's gutter: the paper a little further on tells more about the light
// on a photograph across it.
int BrightestColumnBehind(const cv::Mat &grid, int row, int column, int nearest)
{
    const int step = nearest > column ? 1 : -1, reach = grid.cols / 16;
    int best = nearest;
    for (int i = 0; i < reach; i++) {
        const int candidate = nearest + i * step;
        if (candidate < 0 || candidate >= grid.cols || grid.at<uchar>(row, candidate) == unknown)
            break;
        if (grid.at<uchar>(row, candidate) > grid.at<uchar>(row, best))
            best = candidate;
    }
    return best;
}

void FillGaps(cv::Mat &grid)
{
    const cv::Mat known = grid.clone();
    for (int x = 0; x < grid.cols; x++) {
        for (int y = 0; y < grid.rows; y++) {
            const int nearest =
                grid.at<uchar>(y, x) == unknown ? NearestKnownColumn(known, y, x) : -1;
            if (nearest >= 0)
                known.col(BrightestColumnBehind(known, y, x, nearest)).copyTo(grid.col(x));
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
    const cv::Mat pale = FindPaleCells(picture, measured.size());
    cv::Mat sheet = measured.clone();
    if (pageType != ePageCard) { // cards are printed with soft tints
        DropColouredCells(sheet, pale);
        KeepSheetOnly(sheet);
    }
    cv::Mat grid = FitLight(sheet, pageType);
    ShowStep("paper", paper);
    ShowStep("measured light", measured);
    ShowStep("fitted light", grid);
    cv::Mat isSheet;
    if (pageType != ePageCard) {
        RecoverCellsAtRims(value, measured);
        measured.setTo(unknown, ~pale | (grid == unknown));
        isSheet = FollowSoftShadows(measured, grid);
        ShowStep("light", grid);
    }
    cv::Mat light;
    cv::resize(grid, light, value.size());
    if (!isSheet.empty())
        FollowShadowRims(value, grid, isSheet, light);
    return light;
}
