#include "capture/imaging/sheets/page_map.h"

#include "capture/imaging/basics/picture_tools.h"
#include "capture/imaging/basics/trained_network.h"

#include <opencv2/imgproc.hpp>

#include <algorithm>
#include <vector>

EMBED_FILE(trainedPageMap, TRAINED_MAP);

namespace
{

const cv::Size inputSize(256, 192);

TrainedNetwork pageMap(trainedPageMap, trainedPageMapEnd);

// The odds that each cell belongs to the sheet, and to a paper over its edge.
struct Odds
{
    cv::Mat sheet, overEdge;
};

// Of a picture of the input's size.
Odds AskFor(const cv::Mat &picture)
{
    const cv::Mat input =
        cv::dnn::blobFromImage(picture, 1 / 255.0, inputSize, cv::Scalar::all(127.5));
    cv::Mat told = pageMap.Run(input);
    const auto plane = [&told](int which) {
        return cv::Mat(told.size[2], told.size[3], CV_32F, told.ptr<float>(0, which)).clone();
    };
    return {plane(0), plane(1)};
}

cv::Mat ToLikeliness(const cv::Mat &odds)
{
    cv::Mat likeliness;
    // Sharpened, since traces of doubt all over the desk add up to more than a small card.
    cv::exp(-2 * odds, likeliness);
    return 1 / (1 + likeliness);
}

// Along its edge any sheet is unsure; here it's more than that.
bool IsInDoubt(const Odds &odds)
{
    constexpr double usual = 2.2;
    const cv::Mat likeliness = ToLikeliness(odds.sheet);
    const double doubt = 4 * (cv::sum(likeliness)[0] - likeliness.dot(likeliness));
    return doubt > usual * std::sqrt(std::max(1.0, cv::sum(likeliness)[0]));
}

Odds Flipped(const Odds &odds, int way)
{
    Odds flipped;
    cv::flip(odds.sheet, flipped.sheet, way);
    cv::flip(odds.overEdge, flipped.overEdge, way);
    return flipped;
}

// When in doubt it looks again from the other side of the desk, and then in a mirror: such views
// seldom err alike.
std::vector<Odds> LookAt(const cv::Mat &picture)
{
    std::vector<Odds> views{AskFor(picture)};
    if (IsInDoubt(views.front()))
        for (const int way : {-1, 0, 1}) {
            cv::Mat flipped;
            cv::flip(picture, flipped, way);
            views.push_back(Flipped(AskFor(flipped), way));
        }
    return views;
}

// Of both that aren't mirrored: with the others, the mean is no better.
Odds MeanOf(const std::vector<Odds> &views)
{
    if (views.size() == 1)
        return views.front();
    return {(views[0].sheet + views[1].sheet) / 2, (views[0].overEdge + views[1].overEdge) / 2};
}

// The odds of which two views are sure.
cv::Mat SecondHighest(const std::vector<Odds> &views)
{
    cv::Mat highest = views.front().sheet.clone(), second = highest.clone();
    for (size_t i = 1; i < views.size(); i++) {
        const cv::Mat &next = views[i].sheet;
        second = i == 1 ? cv::min(highest, next) : cv::max(second, cv::min(highest, next));
        highest = cv::max(highest, next);
    }
    return second;
}

cv::Mat SecondLowest(std::vector<Odds> views)
{
    for (Odds &odds : views)
        odds.sheet = -odds.sheet;
    return -SecondHighest(views);
}

cv::Mat Resized(const cv::Mat &likeliness, cv::Size size)
{
    cv::Mat resized;
    cv::resize(likeliness, resized, size, 0, 0, cv::INTER_LINEAR);
    return resized;
}

} // namespace

PageMap::PageMap(const cv::Mat &picture)
{
    const bool isUpright = picture.rows > picture.cols;
    // It was trained on pictures that lie across.
    const double scale = 2.0 * inputSize.width / std::max(picture.cols, picture.rows);
    cv::Mat small = scale < 1 ? Shrink(picture, scale) : picture; // much faster in two steps
    cv::resize(small, small, isUpright ? cv::Size(inputSize.height, inputSize.width) : inputSize, 0,
               0, cv::INTER_AREA);
    if (isUpright)
        cv::transpose(small, small);
    if (small.channels() == 1)
        cv::cvtColor(small, small, cv::COLOR_GRAY2BGR);
    const std::vector<Odds> views = LookAt(small);
    const Odds odds = MeanOf(views);
    const auto toLikeliness = [isUpright](const cv::Mat &told) {
        cv::Mat likeliness = ToLikeliness(told);
        if (isUpright)
            cv::transpose(likeliness, likeliness);
        return likeliness;
    };
    SetSheet(toLikeliness(odds.sheet));
    m_atMost = toLikeliness(SecondHighest(views));
    m_atLeast = toLikeliness(SecondLowest(views));
    m_overEdge = toLikeliness(odds.overEdge);
    m_cell = {static_cast<double>(picture.cols) / m_likeliness.cols,
              static_cast<double>(picture.rows) / m_likeliness.rows};
}

void PageMap::SetSheet(const cv::Mat &likeliness)
{
    m_likeliness = likeliness;
    cv::Mat sums;
    cv::integral(m_likeliness, sums, CV_64F);
    // In memory of its own: copies of a map share theirs.
    m_sums = cv::Mat(sums.rowRange(1, sums.rows) - sums.rowRange(0, sums.rows - 1));
    m_total = cv::sum(m_likeliness)[0];
}

PageMap PageMap::AtMost() const
{
    PageMap generous = *this;
    generous.SetSheet(m_atMost);
    return generous;
}

PageMap PageMap::AtLeast() const
{
    PageMap careful = *this;
    careful.SetSheet(m_atLeast);
    return careful;
}

PageMap PageMap::Scaled(double scale) const
{
    PageMap scaled = *this;
    scaled.m_cell *= scale;
    return scaled;
}

std::vector<cv::Point2f> PageMap::Region() const
{
    constexpr int finer = 4;
    const cv::Mat fine = Likeliness(m_likeliness.size() * finer);
    std::vector<cv::Point2f> region;
    double largest = 0;
    for (const std::vector<cv::Point> &contour : OuterContours(fine > 0.5)) {
        const double area = cv::contourArea(contour);
        if (area <= largest)
            continue;
        largest = area;
        region.clear();
        for (const cv::Point &at : contour)
            region.emplace_back((at.x + 0.5) * m_cell.x / finer, (at.y + 0.5) * m_cell.y / finer);
    }
    return region;
}

cv::Mat PageMap::Likeliness(cv::Size size) const
{
    return Resized(m_likeliness, size);
}

std::vector<PageMap> PageMap::PapersOverEdge(const Corners &outline) const
{
    constexpr int fewestCells = 6;
    // All of such a paper, or a part, may pass for one of the sheet.
    cv::Mat papers = m_likeliness.clone(), parts, boxes, centres;
    std::vector<cv::Point> cells;
    for (const cv::Point2f &corner : outline)
        cells.emplace_back(cvFloor(corner.x / m_cell.x), cvFloor(corner.y / m_cell.y));
    FillContour(papers, cells, 0);
    cv::polylines(papers, cells, true, 0); // the map isn't that exact
    papers = cv::max(papers, m_overEdge);
    const int count = cv::connectedComponentsWithStats(papers > 0.5, parts, boxes, centres);
    std::vector<PageMap> found;
    for (int part = 1; part < count; part++) {
        cv::Mat withRim = parts == part;
        if (boxes.at<int>(part, cv::CC_STAT_AREA) < fewestCells)
            continue;
        cv::dilate(withRim, withRim, cv::Mat());
        cv::Mat alone = cv::Mat::zeros(papers.size(), CV_32F);
        papers.copyTo(alone, withRim);
        found.push_back(*this);
        found.back().SetSheet(alone);
    }
    return found;
}

bool PageMap::IsOverEdge() const
{
    constexpr int fewestCells = 4;
    return cv::countNonZero((m_likeliness > 0.5) & (m_overEdge > 0.5)) >= fewestCells;
}

double PageMap::SumBefore(int row, double x) const
{
    const int column = static_cast<int>(x);
    const auto *sums = m_sums.ptr<double>(row);
    return column >= m_likeliness.cols
               ? sums[m_likeliness.cols]
               : sums[column] + (sums[column + 1] - sums[column]) * (x - column);
}

double PageMap::Agreement(const Part &inside) const
{
    return inside.sheet / std::max(1e-9, inside.area + m_total - inside.sheet);
}

double PageMap::Enclosed(const Corners &outline) const
{
    return Inside(outline).sheet / std::max(1e-9, m_total);
}

double PageMap::Around(const std::vector<Corners> &outlines) const
{
    const Part inside = Inside(outlines);
    const double area = static_cast<double>(m_likeliness.total()) - inside.area;
    return (m_total - inside.sheet) / std::max(1.0, area);
}

PageMap::Part PageMap::Inside(const std::vector<Corners> &outlines) const
{
    Part all;
    for (const Corners &outline : outlines) {
        const Part part = Inside(outline);
        all.sheet += part.sheet;
        all.area += part.area;
    }
    return all;
}

PageMap::Part PageMap::Inside(const Corners &corners) const
{
    Part inside;
    for (int row = 0; row < m_likeliness.rows; row++) {
        const double y = (row + 0.5) * m_cell.y;
        double left = m_likeliness.cols, right = 0;
        for (size_t i = 0; i < corners.size(); i++) {
            const cv::Point2f &a = corners[i], &b = corners[(i + 1) % corners.size()];
            if ((a.y <= y) == (b.y <= y))
                continue;
            const double x = (a.x + (b.x - a.x) * (y - a.y) / (b.y - a.y)) / m_cell.x;
            left = std::min(left, x);
            right = std::max(right, x);
        }
        left = std::max(left, 0.0);
        right = std::min(right, static_cast<double>(m_likeliness.cols));
        if (left >= right)
            continue;
        inside.sheet += SumBefore(row, right) - SumBefore(row, left);
        inside.area += right - left;
    }
    return inside;
}
