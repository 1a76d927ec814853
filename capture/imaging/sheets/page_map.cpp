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

Odds AskFor(const cv::Mat &picture)
{
    cv::Mat small;
    cv::resize(picture, small, inputSize, 0, 0, cv::INTER_AREA);
    const cv::Mat input =
        cv::dnn::blobFromImage(small, 1 / 255.0, inputSize, cv::Scalar::all(127.5));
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

cv::Mat Resized(const cv::Mat &likeliness, cv::Size size)
{
    cv::Mat resized;
    cv::resize(likeliness, resized, size, 0, 0, cv::INTER_LINEAR);
    return resized;
}

// The outline of the largest thing on a map whose cells have that size.
std::vector<cv::Point2f> RegionOf(const cv::Mat &likeliness, cv::Point2d cell)
{
    constexpr int finer = 4;
    const cv::Mat fine = Resized(likeliness, likeliness.size() * finer);
    std::vector<cv::Point2f> region;
    double largest = 0;
    for (const std::vector<cv::Point> &contour : OuterContours(fine > 0.5)) {
        const double area = cv::contourArea(contour);
        if (area <= largest)
            continue;
        largest = area;
        region.clear();
        for (const cv::Point &at : contour)
            region.emplace_back((at.x + 0.5) * cell.x / finer, (at.y + 0.5) * cell.y / finer);
    }
    return region;
}

cv::Point2d CellOf(cv::Size map, cv::Size picture)
{
    return {static_cast<double>(picture.width) / map.width,
            static_cast<double>(picture.height) / map.height};
}

// When in doubt it looks again from the other side of the desk, and then in a mirror: such views
// seldom err alike.
std::vector<Odds> LookFromAllSides(const cv::Mat &picture, const Odds &first)
{
    std::vector<Odds> views{first};
    if (IsInDoubt(views.front()))
        for (const int way : {-1, 0, 1}) {
            cv::Mat flipped;
            cv::flip(picture, flipped, way);
            views.push_back(Flipped(AskFor(flipped), way));
        }
    return views;
}

// What turns the picture so that the sheet lies straight, in the middle. Empty when it does
// already.
cv::Mat TurnStraight(const std::vector<cv::Point2f> &sheet, cv::Size picture)
{
    constexpr double noticeable = 8;    // degrees
    constexpr double leastFilled = 0.8; // of the box around a sheet
    constexpr double room = 0.94;       // in the picture, for the sheet
    if (sheet.empty())
        return {};
    const cv::RotatedRect box = cv::minAreaRect(sheet);
    const double degrees = std::remainder(box.angle, 90);
    if (std::abs(degrees) < noticeable || cv::contourArea(sheet) < leastFilled * box.size.area())
        return {};
    const bool isAcross = std::abs(std::remainder(box.angle - degrees, 180)) > 45;
    const double width = isAcross ? box.size.height : box.size.width,
                 height = isAcross ? box.size.width : box.size.height;
    const double scale =
        std::min({1.0, room * picture.width / width, room * picture.height / height});
    cv::Mat turn = cv::getRotationMatrix2D(box.center, degrees, scale);
    turn.at<double>(0, 2) += picture.width * 0.5 - box.center.x;
    turn.at<double>(1, 2) += picture.height * 0.5 - box.center.y;
    return turn;
}

// The same between the cells of two maps.
cv::Mat BetweenCells(const cv::Mat &turn, cv::Point2d cell)
{
    const auto at = [&turn](int row, int column) { return turn.at<double>(row, column); };
    const auto shift = [&](int row, double size) {
        return (at(row, 0) * cell.x / 2 + at(row, 1) * cell.y / 2 + at(row, 2)) / size - 0.5;
    };
    return (cv::Mat_<double>(2, 3) << at(0, 0), at(0, 1) * cell.y / cell.x, shift(0, cell.x),
            at(1, 0) * cell.x / cell.y, at(1, 1), shift(1, cell.y));
}

// It knows sheets best that lie straight, and looks again at others when they do.
std::vector<Odds> LookAt(const cv::Mat &picture)
{
    const Odds first = AskFor(picture);
    const cv::Point2d cell = CellOf(first.sheet.size(), picture.size());
    const cv::Mat turn = TurnStraight(RegionOf(ToLikeliness(first.sheet), cell), picture.size());
    if (turn.empty())
        return LookFromAllSides(picture, first);
    cv::Mat straight;
    cv::warpAffine(picture, straight, turn, picture.size(), cv::INTER_LINEAR, cv::BORDER_REPLICATE);
    std::vector<Odds> views = LookFromAllSides(straight, AskFor(straight));
    const cv::Mat back = BetweenCells(turn, cell);
    for (Odds &odds : views) {
        const Odds turned = odds;
        odds = {first.sheet.clone(), first.overEdge.clone()}; // beyond the turned picture
        for (const auto &[from, to] :
             {std::pair(turned.sheet, odds.sheet), std::pair(turned.overEdge, odds.overEdge)})
            cv::warpAffine(from, to, back, to.size(), cv::INTER_LINEAR | cv::WARP_INVERSE_MAP,
                           cv::BORDER_TRANSPARENT);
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

} // namespace

PageMap::PageMap(const cv::Mat &picture)
{
    const bool isUpright = picture.rows > picture.cols;
    // It was trained on pictures that lie across.
    const double scale = 2.0 * inputSize.width / std::max(picture.cols, picture.rows);
    cv::Mat small = scale < 1 ? Shrink(picture, scale) : picture; // much faster in two steps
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
    m_cell = CellOf(m_likeliness.size(), picture.size());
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
    return RegionOf(m_likeliness, m_cell);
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
