// Flattens a spread: every column is stretched so that the page's curves become straight lines.

#include "capture/imaging/book_outline.h"
#include "capture/imaging/dewarp_image.h"
#include "capture/imaging/gutter_light.h"
#include "capture/imaging/picture_tools.h"

#include <algorithm>
#include <opencv2/imgproc.hpp>

namespace pagecam
{

namespace
{

constexpr int kNoSpine = -1;

// Sorted from left to right, the curves of each from top to bottom.
std::vector<CurveGroup> FindPages(CDewarpImage &dewarper, std::vector<SRefCurve> &curves, int rows)
{
    std::vector<CurveGroup> pages;
    std::sort(curves.begin(), curves.end(), sort_curve);
    dewarper.GroupCurves(curves, pages, rows * 3 / 8);
    const auto isFlat = [](const CurveGroup &page) {
        const std::vector<float> rowsOfCurves = RowsInCentre(page);
        return rowsOfCurves.back() - rowsOfCurves.front() < 1;
    };
    pages.erase(std::remove_if(pages.begin(), pages.end(), isFlat), pages.end());
    std::sort(pages.begin(), pages.end(), sort_curve_group);
    return pages;
}

// The columns between the two pages, at least 60 wide.
cv::Range GapBetween(const CurveGroup &left, const CurveGroup &right)
{
    const int end = std::min(left.front().iEndX, left.back().iEndX);
    const int start = std::max(right.front().iStartX, right.back().iStartX);
    const int middle = (end + start) / 2;
    return start - end < 60 ? cv::Range(middle - 30, middle + 30) : cv::Range(end, start);
}

// Vertical edges stand on either side of the gutter's shadow; the gutter is the valley between
// them. Where there is none, as in a thin and flat booklet, the spine stays.
int DarkestColumnNear(const cv::Mat &picture, int spine, cv::Rect region)
{
    const int reach = picture.cols / 32;
    const cv::Rect near = cv::Rect(spine - reach, region.y, 2 * reach + 1, region.height) &
                          cv::Rect({}, picture.size());
    if (near.width <= reach || near.height < 8)
        return spine;
    cv::Mat columns;
    cv::resize(ToGray(picture(near)), columns, {near.width, near.height / 8}, 0, 0, cv::INTER_AREA);
    cv::sort(columns, columns, cv::SORT_EVERY_COLUMN | cv::SORT_ASCENDING);
    cv::Mat paper = columns.row(columns.rows * 7 / 10).clone(); // brighter than what is printed
    cv::blur(paper, paper, {9, 1});

    double darkest = 0, left = 0, right = 0;
    cv::Point valley;
    cv::minMaxLoc(paper, &darkest, nullptr, &valley);
    cv::minMaxLoc(paper.colRange(0, valley.x + 1), nullptr, &left);
    cv::minMaxLoc(paper.colRange(valley.x, paper.cols), nullptr, &right);
    return darkest < 0.9 * std::min(left, right) ? near.x + valley.x : spine;
}

// The column of the spine. When it leans, the picture is turned until it stands, and the curves are
// found anew.
int FindSpine(CDewarpImage &dewarper, cv::Mat &picture, const std::vector<CurveGroup> &pages,
              std::vector<SRefCurve> &curves, cv::Rect &region)
{
    const cv::Range gap = GapBetween(pages[0], pages[1]);
    int spine = (gap.start + gap.end) / 2;
    const cv::Range band(std::max(gap.start, 0), std::min(gap.end, picture.cols));
    if (band.size() < 1)
        return spine;

    cv::RotatedRect line;
    if (!dewarper.DetectDirectrix(picture.colRange(band), line)) {
        dewarper.DetectVerticalLine(picture, band.start, band.end, spine);
        return spine;
    }
    line.center.x += static_cast<float>(band.start);
    if (std::abs(TurnFromUpright(line.angle)) < 1)
        return static_cast<int>(line.center.x);

    line.center.y = static_cast<float>(picture.rows / 2);
    dewarper.RectifyImage(picture, line);
    dewarper.DetectHorizontalLine(picture, curves, &region);
    return static_cast<int>(line.center.x);
}

cv::Rect ContentBox(const std::vector<CurveGroup> &pages)
{
    std::vector<cv::Point> points;
    for (const CurveGroup &page : pages)
        for (const SRefCurve &curve : page)
            for (int x = curve.iStartX; x <= curve.iEndX; ++x)
                points.emplace_back(x,
                                    static_cast<int>(PolynomialFunction(curve.vCoeffs, x) + 0.5));
    return cv::boundingRect(points);
}

// Whether curves were found all over the book.
bool Cover(const std::vector<CurveGroup> &pages, cv::Rect book)
{
    constexpr double widestGap = 0.06; // at either side
    if (pages.empty())
        return false;
    const cv::Rect content = ContentBox(pages);
    return content.x - book.x <= widestGap * book.width &&
           book.br().x - content.br().x <= widestGap * book.width;
}

// A page of text has curves from top to bottom, a photograph often only some in its middle.
bool AreOfLikeHeight(const std::vector<CurveGroup> &pages)
{
    constexpr float least = 0.94f;
    const auto heightOf = [](const CurveGroup &page) {
        const std::vector<float> rows = RowsInCentre(page);
        return rows.back() - rows.front();
    };
    return pages.size() < 2 || (heightOf(pages[0]) >= least * heightOf(pages[1]) &&
                                heightOf(pages[1]) >= least * heightOf(pages[0]));
}

// Where each curve of a page lies in the flattened picture: in proportion to the distances in the
// middle of the page, the first one at the top and the last one at the bottom.
std::vector<float> TargetRows(const CurveGroup &page, int height)
{
    std::vector<float> rows = RowsInCentre(page);
    const float top = rows.front(), span = rows.back() - top;
    for (float &row : rows)
        row = (row - top) / span * static_cast<float>(height - 1);
    return rows;
}

// Points (flattened row, photographed row) of one column. A curve says nothing about columns beside
// it; where too few are left, the outermost ones serve with their nearer ends.
std::vector<cv::Point2f> ColumnPoints(const CurveGroup &page, const std::vector<float> &targets,
                                      int column)
{
    const auto pointAt = [&](size_t i) {
        const int x = std::clamp(column, page[i].iStartX, page[i].iEndX);
        return cv::Point2f(targets[i], static_cast<float>(PolynomialFunction(page[i].vCoeffs, x)));
    };
    std::vector<cv::Point2f> points;
    std::vector<size_t> used;
    for (size_t i = 0; i < page.size(); ++i) {
        if (!page[i].bUseInFit)
            continue;
        used.push_back(i);
        if (column >= page[i].iStartX && column <= page[i].iEndX)
            points.push_back(pointAt(i));
    }
    if (points.size() < 2)
        points = {pointAt(used.front()), pointAt(used.back())};
    return points;
}

// Which photographed row a flattened one comes from: a parabola for every column.
cv::Mat RowMap(const std::vector<CurveGroup> &pages, int spine, int firstColumn, cv::Size size)
{
    std::vector<std::vector<float>> targets;
    for (const CurveGroup &page : pages)
        targets.push_back(TargetRows(page, size.height));

    std::vector<float> constant(size.width), linear(size.width), square(size.width);
    for (int c = 0; c < size.width; ++c) {
        const size_t page = spine < firstColumn + c && pages.size() > 1 ? 1 : 0;
        std::vector<double> coefficients;
        FitPolynomial(ColumnPoints(pages[page], targets[page], firstColumn + c), coefficients, 2,
                      0.2f);
        coefficients.resize(3, 0.0);
        constant[c] = static_cast<float>(coefficients[0]);
        linear[c] = static_cast<float>(coefficients[1]);
        square[c] = static_cast<float>(coefficients[2]);
    }

    cv::Mat map(size, CV_32F);
    for (int r = 0; r < size.height; ++r) {
        float *row = map.ptr<float>(r);
        const float target = static_cast<float>(r);
        for (int c = 0; c < size.width; ++c)
            row[c] = constant[c] + (linear[c] + square[c] * target) * target;
    }
    return map;
}

cv::Mat ColumnMap(int firstColumn, cv::Size size)
{
    cv::Mat row(1, size.width, CV_32F);
    for (int c = 0; c < size.width; ++c)
        row.at<float>(0, c) = static_cast<float>(firstColumn + c);
    return cv::repeat(row, size.height, 1);
}

// Whether each page was found whole, by lines that bend as it does.
bool AreTrustworthy(const std::vector<CurveGroup> &pages, cv::Rect region,
                    const std::vector<PageRims> &rims)
{
    constexpr double mostStray = 0.03;
    return Cover(pages, region) && AreOfLikeHeight(pages) &&
           std::all_of(pages.begin(), pages.end(), [&](const CurveGroup &page) {
               return std::all_of(page.begin(), page.end(), [&](const SRefCurve &curve) {
                   return StrayOf(curve, rims) < mostStray;
               });
           });
}

// How much the height of the flattened pages varies, as a share of it. It is the same all over a
// book, but for the view: that changes it evenly from side to side.
double UnevennessOfHeight(const cv::Mat &rowMap, int spine)
{
    constexpr int step = 8;
    const int gutter = rowMap.cols / 16; // where the pages meet, rims are uncertain
    const int side = rowMap.cols / 40;
    std::vector<cv::Point2f> heights;
    for (int x = side; x < rowMap.cols - side; x += step)
        if (std::abs(x - spine) > gutter)
            heights.emplace_back(static_cast<float>(x),
                                 rowMap.at<float>(rowMap.rows - 1, x) - rowMap.at<float>(0, x));
    std::vector<double> line;
    if (heights.size() < 2 || !FitPolynomial(heights, line, 1, 1))
        return 0;
    double lowest = 0, highest = 0;
    for (const cv::Point2f &height : heights) {
        const double miss = height.y - PolynomialFunction(line, height.x);
        lowest = std::min(lowest, miss);
        highest = std::max(highest, miss);
    }
    return (highest - lowest) / rowMap.rows;
}

// A page without text has no curves of its own, or only some in its middle, but it has edges.
std::vector<CurveGroup> FindPagesByRims(CDewarpImage &dewarper, const std::vector<PageRims> &rims,
                                        std::vector<SRefCurve> curves, int rows)
{
    constexpr double mostStray = 0.016;
    curves.erase(
        std::remove_if(curves.begin(), curves.end(),
                       [&](const SRefCurve &curve) { return StrayOf(curve, rims) > mostStray; }),
        curves.end());
    for (const PageRims &page : rims) {
        curves.push_back(page.upper);
        curves.push_back(page.lower);
    }
    return FindPages(dewarper, curves, rows);
}

} // namespace

bool CDewarpImage::Dewarp2Page(cv::Mat source, cv::Mat &destination, int &pageEdge, int margin,
                               bool)
{
    pageEdge = kNoSpine;
    cv::Mat picture = RectifyImage(source);
    std::vector<SRefCurve> curves;
    cv::Rect region;
    if (!DetectHorizontalLine(picture, curves, &region))
        return false;

    int spine = kNoSpine;
    std::vector<CurveGroup> pages = FindPages(*this, curves, picture.rows);
    if (pages.size() > 1) {
        spine = FindSpine(*this, picture, pages, curves, region);
        spine = DarkestColumnNear(picture, spine, region);
        // A printed frame or a photograph has long upright edges, too.
        const int gutter = FindGutter(picture, region, spine);
        if (gutter >= 0 && std::abs(gutter - spine) > region.width / 60)
            spine = DarkestColumnNear(picture, gutter, region);
        pages = FindPages(*this, curves, picture.rows);
    }
    const int gutter = FindGutter(picture, region, spine);
    const std::vector<PageRims> rims = FindPageRims(FindBookOutline(picture), gutter);
    if (rims.size() == 2 && !AreTrustworthy(pages, region, rims)) {
        pages = FindPagesByRims(*this, rims, curves, picture.rows);
        spine = gutter;
    }
    // What is left would be half a spread.
    if (!Cover(pages, region) || (pages.size() == 1 && !IsDeskBeside(picture, ContentBox(pages))))
        return false;
    const cv::Rect content = ContentBox(pages) & cv::Rect({}, picture.size());
    const cv::Size size(content.width - 2 * margin, content.height);
    if (size.width < 1)
        return false;

    FilterCurves(pages, 0.2f);
    const int firstColumn = content.x + margin;
    cv::Mat flat;
    const cv::Mat rowMap = RowMap(pages, spine, firstColumn, size);
    // Where the rims were misread, lines would be cut off.
    constexpr double mostUneven = 0.104;
    if (UnevennessOfHeight(rowMap, spine - firstColumn) > mostUneven)
        return false;
    cv::remap(picture, flat, ColumnMap(firstColumn, size), rowMap, cv::INTER_LINEAR);
    if (spine >= 1) {
        pageEdge = spine - firstColumn;
        LightenGutter(flat, pageEdge);
    }
    destination = flat;
    return true;
}

bool CDewarpImage::DewarpImage(cv::Mat source, cv::Mat &destination, int margin,
                               bool removeBackground, bool binarize)
{
    int pageEdge = kNoSpine;
    if (!Dewarp2Page(source, destination, pageEdge, margin, removeBackground))
        return false;
    if (binarize)
        Binarize(destination, pageEdge, 0.1f, m_iBgOffset);
    else if (removeBackground)
        RemoveBackground(destination, pageEdge, 0.1f, m_iBgOffset);
    return true;
}

} // namespace pagecam
