#include "capture/imaging/gutter_light.h"

#include "capture/imaging/picture_tools.h"

#include <opencv2/imgproc.hpp>

#include <algorithm>
#include <cmath>

namespace pagecam
{

namespace
{

constexpr int blocks = 25;         // of rows, that are looked at by themselves
constexpr int cell = 4;            // columns that are looked at together
constexpr double paperShare = 0.8; // of a column's pixels in a block are darker than its paper
constexpr double mostLost = 2;     // logarithm of the light; beyond that only noise is left

// The logarithm of the light in each block and cell, the cell at the spine first.
cv::Mat MeasureLight(const cv::Mat &side)
{
    const int rim = side.rows / 50; // it may show the desk
    const cv::Mat value = BrightestChannel(side.rowRange(rim, side.rows - rim));
    cv::Mat light(blocks, side.cols, CV_32F), cells;
    for (int i = 0; i < blocks; i++) {
        cv::Mat rows;
        cv::sort(value.rowRange(value.rows * i / blocks, value.rows * (i + 1) / blocks), rows,
                 cv::SORT_EVERY_COLUMN | cv::SORT_ASCENDING);
        rows.row(static_cast<int>(rows.rows * paperShare)).convertTo(light.row(i), CV_32F);
    }
    cv::resize(light, cells, {side.cols / cell, blocks}, 0, 0, cv::INTER_AREA);
    cv::log(cells + 2, cells);
    return cells;
}

float MedianOf(std::vector<float> values)
{
    const auto middle = values.begin() + static_cast<ptrdiff_t>(values.size() / 2);
    std::nth_element(values.begin(), middle, values.end());
    return *middle;
}

// Whether nearly all rows say the same, as they do on paper. Pictures differ from row to row.
bool Agree(std::vector<std::pair<float, float>> rows)
{
    constexpr float mostApart = 0.02f;
    std::sort(rows.begin(), rows.end(),
              [](const auto &a, const auto &b) { return a.second < b.second; });
    const size_t fifth = rows.size() / 5;
    return rows[rows.size() - 1 - fifth].second - rows[fifth].second < mostApart;
}

// How much lighter the paper is in each cell than in the one before it. Paper is what is brightest:
// above and below a photograph there is some. Light changes alike in all rows and little by little;
// what changes suddenly is the edge of a frame or a photograph.
std::vector<float> GrowthOfLight(const cv::Mat &light)
{
    constexpr int reach = 4, reachOnPaper = 2, brightest = 3;
    constexpr float sudden = 0.05f;
    std::vector<float> growth, slow;
    std::vector<int> reaches;
    for (int x = 1; x < light.cols; x++) {
        std::vector<std::pair<float, float>> rows; // darkness of both cells, growth
        for (int i = 0; i < blocks; i++) {
            const float before = light.at<float>(i, x - 1), here = light.at<float>(i, x);
            rows.emplace_back(-before - here, here - before);
        }
        reaches.push_back(Agree(rows) ? reachOnPaper : reach);
        std::nth_element(rows.begin(), rows.begin() + brightest - 1, rows.end());
        std::vector<float> paper, all;
        for (const auto &row : rows)
            all.push_back(row.second);
        for (int i = 0; i < brightest; i++)
            paper.push_back(rows[static_cast<size_t>(i)].second);
        const float ofPaper = MedianOf(paper), ofMost = MedianOf(all);
        const bool differ = std::abs(ofPaper - ofMost) > sudden;
        growth.push_back(differ && std::abs(ofMost) < std::abs(ofPaper) ? ofMost : ofPaper);
    }
    const int count = static_cast<int>(growth.size());
    for (int x = 0; x < count; x++) {
        const int near =
            std::min(reaches[static_cast<size_t>(x)], x); // it is steepest at the spine
        slow.push_back(
            MedianOf({growth.begin() + x - near, growth.begin() + std::min(count, x + near + 1)}));
    }
    return slow;
}

// Returns the light that each column had lost, as a logarithm. The spine is the first column.
cv::Mat LightenOnce(cv::Mat side)
{
    const std::vector<float> growth = GrowthOfLight(MeasureLight(side));
    cv::Mat lost(1, static_cast<int>(growth.size()) + 1, CV_32F, cv::Scalar(0));
    for (int x = lost.cols - 2; x >= 0; x--)
        lost.at<float>(x) = lost.at<float>(x + 1) + growth[static_cast<size_t>(x)];
    cv::resize(lost, lost, {side.cols, 1}, 0, 0, cv::INTER_LINEAR);
    lost = cv::min(cv::max(lost, 0), mostLost);
    for (int x = 0; x < side.cols; x++) {
        cv::Mat column = side.col(x);
        column.convertTo(column, -1, std::exp(lost.at<float>(x)));
    }
    return lost;
}

// The camera's noise has grown with the light. What differs no more than that from what lies around
// it is paper.
void Quieten(cv::Mat side, const cv::Mat &lost)
{
    constexpr float noticeable = 0.7f, noise = 7; // logarithm of the light, gray levels
    constexpr int around = 31;
    int width = 0;
    while (width < lost.cols && lost.at<float>(width) > noticeable)
        width++;
    if (width == 0)
        return;
    cv::Mat strip = side.colRange(0, width), smooth, difference;
    cv::medianBlur(strip, smooth, around);
    cv::absdiff(strip, smooth, difference);
    difference = BrightestChannel(difference);
    for (int x = 0; x < width; x++)
        smooth.col(x).copyTo(strip.col(x),
                             difference.col(x) <= noise * std::exp(lost.at<float>(x)));
}

void Lighten(cv::Mat side)
{
    cv::Mat lost = LightenOnce(side);
    for (int i = 0; i < 2; i++) // where the light changed too steeply for the first time
        lost += LightenOnce(side);
    Quieten(side, lost);
}

} // namespace

void LightenGutter(cv::Mat &picture, int spine)
{
    const int reach = picture.cols / 10;
    if (reach < 20 * cell || picture.rows < 20 * blocks || spine < 2 * reach ||
        spine > picture.cols - 2 * reach)
        return;
    cv::Mat left;
    cv::flip(picture.colRange(spine - reach, spine), left, 1);
    Lighten(left);
    cv::flip(left, picture.colRange(spine - reach, spine), 1);
    Lighten(picture.colRange(spine, spine + reach));
}

} // namespace pagecam
