#include "capture/imaging/book_outline.h"

#include "capture/imaging/edge_map.h"
#include "capture/imaging/geometry.h"
#include "capture/imaging/picture_tools.h"
#include "capture/imaging/steps.h"

#include <opencv2/imgproc.hpp>

#include <algorithm>

namespace pagecam
{

namespace
{

// Edges that are clearly stronger than the grain of the desk.
cv::Mat ClearEdges(const cv::Mat &small)
{
    cv::Mat smooth;
    cv::medianBlur(small, smooth, 5);
    const EdgeMap edges = FindThinEdges(smooth);
    const int clear = edges.grain > EdgeMap::weakest ? 2 * edges.grain : edges.grain;
    return (edges.direction > 0) & (edges.strength >= clear);
}

// What cannot be reached from the frame's border without crossing an edge.
cv::Mat Enclosed(const cv::Mat &edges)
{
    cv::Mat reached;
    cv::copyMakeBorder(edges, reached, 1, 1, 1, 1, cv::BORDER_CONSTANT, 0);
    cv::floodFill(reached, {0, 0}, 128);
    return reached(cv::Rect({1, 1}, edges.size())) != 128;
}

std::vector<cv::Point> LargestContour(const cv::Mat &region)
{
    std::vector<cv::Point> largest;
    for (std::vector<cv::Point> &contour : OuterContours(region))
        if (largest.empty() || cv::contourArea(contour) > cv::contourArea(largest))
            largest = std::move(contour);
    return largest;
}

// The first and the last row of the book in every column.
void FindRims(const cv::Mat &mask, cv::Range columns, std::vector<cv::Point2f> &upper,
              std::vector<cv::Point2f> &lower)
{
    for (int x = columns.start; x < columns.end; x++) {
        int top = 0, bottom = mask.rows - 1;
        while (top < mask.rows && !mask.at<uchar>(top, x))
            top++;
        while (bottom > top && !mask.at<uchar>(bottom, x))
            bottom--;
        if (bottom <= top)
            continue;
        upper.emplace_back(static_cast<float>(x), static_cast<float>(top));
        lower.emplace_back(static_cast<float>(x), static_cast<float>(bottom));
    }
}

// Where the print is as dark as the desk, the rim has dents: they are left out, step by step.
bool MakeCurve(std::vector<cv::Point2f> rim, float scale, SRefCurve &curve)
{
    constexpr int degree = 4, rounds = 6;
    constexpr size_t fewestPoints = 10;
    if (rim.size() < fewestPoints)
        return false;
    for (cv::Point2f &point : rim)
        point = EnlargePoint(point, scale);
    curve.iStartX = cvRound(rim.front().x);
    curve.iEndX = cvRound(rim.back().x);
    const size_t all = rim.size(), enough = std::max(fewestPoints, all / 2);
    for (int round = 0; round < rounds; round++) {
        FitPolynomial(rim, curve.vCoeffs, round < rounds / 2 ? 2 : degree, 1);
        std::vector<float> misses;
        for (const cv::Point2f &point : rim)
            misses.push_back(
                std::abs(static_cast<float>(point.y - PolynomialFunction(curve.vCoeffs, point.x))));
        std::vector<float> sorted = misses;
        std::nth_element(sorted.begin(), sorted.begin() + sorted.size() / 2, sorted.end());
        const float limit = std::max(2.5f * sorted[sorted.size() / 2], 1 / scale);
        std::vector<cv::Point2f> rest;
        for (size_t i = 0; i < rim.size(); i++)
            if (misses[i] <= limit)
                rest.push_back(rim[i]);
        if (rest.size() == rim.size() || rest.size() < enough)
            break;
        rim = rest;
    }
    FitPolynomial(rim, curve.vCoeffs, rim.size() > all * 9 / 10 ? degree : 2, 1);
    curve.fMidY =
        static_cast<float>(PolynomialFunction(curve.vCoeffs, (curve.iStartX + curve.iEndX) / 2));
    return true;
}

SRefCurve Mirrored(const SRefCurve &rim, int gutter)
{
    std::vector<cv::Point2f> points;
    for (int x = rim.iStartX; x <= rim.iEndX; x += 10)
        points.emplace_back(static_cast<float>(2 * gutter - x),
                            static_cast<float>(PolynomialFunction(rim.vCoeffs, x)));
    SRefCurve mirrored = rim;
    mirrored.iStartX = 2 * gutter - rim.iEndX;
    mirrored.iEndX = 2 * gutter - rim.iStartX;
    FitPolynomial(points, mirrored.vCoeffs, 4, 1);
    return mirrored;
}

// A print as dark as the desk hides the rim of its page. Both pages bend alike.
void MatchRims(PageRims &left, PageRims &right, int gutter)
{
    constexpr float mostDifference = 0.05f; // of the page's height
    const float height =
        std::max(left.lower.fMidY - left.upper.fMidY, right.lower.fMidY - right.upper.fMidY);
    const auto match = [&](SRefCurve &hidden, const SRefCurve &seen) {
        const int start = hidden.iStartX, end = hidden.iEndX;
        hidden = Mirrored(seen, gutter);
        hidden.iStartX = std::max(hidden.iStartX, start);
        hidden.iEndX = std::min(hidden.iEndX, end);
    };
    const float above = left.upper.fMidY - right.upper.fMidY;
    if (std::abs(above) > mostDifference * height)
        above > 0 ? match(left.upper, right.upper) : match(right.upper, left.upper);
    const float below = left.lower.fMidY - right.lower.fMidY;
    if (std::abs(below) > mostDifference * height)
        below < 0 ? match(left.lower, right.lower) : match(right.lower, left.lower);
}

} // namespace

BookOutline FindBookOutline(const cv::Mat &picture)
{
    constexpr double leastShare = 0.2; // of the picture, by a book
    constexpr int fewestRows = 60;
    BookOutline book;
    const cv::Mat small = Shrink(picture, book.scale);
    if (std::min(small.cols, small.rows) < fewestRows)
        return book;
    const cv::Mat edges = ClearEdges(small);
    // The outline may have gaps, where the print is as dark as the desk: the wider they may be, the
    // coarser the outline.
    for (const int gap : {7, 15}) {
        const cv::Mat element = cv::getStructuringElement(cv::MORPH_ELLIPSE, {gap, gap});
        cv::Mat closed;
        cv::dilate(edges, closed, element);
        cv::Mat region = Enclosed(closed);
        cv::erode(region, region, element);
        // The rim of a shadow runs on over the desk as a thin line.
        cv::morphologyEx(region, region, cv::MORPH_OPEN,
                         cv::getStructuringElement(cv::MORPH_ELLIPSE, {15, 15}));
        const std::vector<cv::Point> contour = LargestContour(region);
        const double area = contour.empty() ? 0 : cv::contourArea(contour);
        const double least =
            book.mask.empty() ? leastShare * small.total() : 1.3 * cv::countNonZero(book.mask);
        if (area < least)
            continue;
        book.contour = contour;
        book.mask = cv::Mat::zeros(small.size(), CV_8U);
        FillContour(book.mask, contour, 255);
    }
    ShowStep("book", book.mask);
    return book;
}

bool IsDeskBeside(const cv::Mat &picture, cv::Rect page)
{
    constexpr double scale = 0.2;
    constexpr double mostEdges = 0.012;   // of the pixels
    constexpr double mostDifference = 20; // gray levels, from the desk along the frame
    const cv::Mat small = Shrink(picture, scale), edges = ClearEdges(small);
    const int width = static_cast<int>(page.width * scale * 0.5), gap = width / 8;
    const int top = static_cast<int>((page.y + page.height * 0.1) * scale);
    const int height = static_cast<int>(page.height * scale * 0.8);
    const int left = static_cast<int>(page.x * scale),
              right = static_cast<int>(page.br().x * scale);
    const cv::Rect frame({}, small.size());
    for (const auto &[x, border] :
         {std::pair(left - gap - width, 2), std::pair(right + gap, small.cols - 12)}) {
        const cv::Rect beside = cv::Rect(x, top, width, height) & frame;
        const cv::Rect desk = cv::Rect(border, top, 10, height) & frame;
        if (beside.area() < width * height / 5 || desk.empty())
            continue;
        if (cv::countNonZero(edges(beside)) > mostEdges * beside.area() ||
            cv::norm(cv::mean(small(beside)) - cv::mean(small(desk)), cv::NORM_INF) >
                mostDifference)
            return false;
    }
    return true;
}

int FindGutter(const cv::Mat &picture, cv::Rect book, int supposed)
{
    constexpr int columns = 600, rows = 120;
    constexpr double middle = 0.2; // of the book's width, to either side
    constexpr int reach = 16;      // columns from the gutter to where the page is bright again
    constexpr float depth = 0.06;  // of the valley, at least
    constexpr int step = 30;       // gray levels from page to page
    constexpr double leastValley = 0.06, leastSteps = 0.35; // on average over the rows
    book &= cv::Rect({}, picture.size());
    if (book.width < columns / 2 || book.height < rows)
        return -1;
    cv::Mat small;
    cv::resize(BrightestChannel(picture(book)), small, {columns, rows}, 0, 0, cv::INTER_AREA);
    cv::morphologyEx(small, small, cv::MORPH_CLOSE, cv::Mat::ones(1, 5, CV_8U)); // printed lines
    cv::Mat valleys = cv::Mat::zeros(1, columns, CV_32F), steps = valleys.clone();
    const int first = static_cast<int>(columns * (0.5 - middle)), last = columns - first;
    for (int y = rows / 10; y < rows * 9 / 10; y++) {
        const uchar *row = small.ptr(y);
        for (int x = first; x < last; x++) {
            const float beside = std::min(row[x - reach], row[x + reach]);
            if (row[x] < (1 - depth) * beside)
                valleys.at<float>(x) += 1 - row[x] / beside;
            steps.at<float>(x) += std::abs(row[x + 2] - row[x - 2]) > step;
        }
    }
    for (const auto &[votes, least] :
         {std::pair(valleys, leastValley), std::pair(steps, leastSteps)}) {
        double most = 0;
        cv::Point column;
        cv::blur(votes, votes, {5, 1});
        cv::minMaxLoc(votes, nullptr, &most, nullptr, &column);
        if (most < least * rows)
            continue;
        const int there = (supposed - book.x) * columns / book.width;
        if (there >= first && there < last && votes.at<float>(there) >= most / 3)
            return supposed;
        return book.x + cvRound((column.x + 0.5) * book.width / columns);
    }
    return -1;
}

std::vector<PageRims> FindPageRims(const BookOutline &book, int gutter)
{
    std::vector<PageRims> pages;
    if (book.mask.empty() || gutter < 0)
        return pages;
    const cv::Rect box = cv::boundingRect(book.mask);
    const int middle = cvRound(static_cast<float>(gutter) * book.scale), side = box.width / 60 + 2;
    for (const cv::Range &columns :
         {cv::Range(box.x + side, middle - 1), cv::Range(middle + 2, box.br().x - side)}) {
        std::vector<cv::Point2f> upper, lower;
        PageRims page;
        FindRims(book.mask, columns, upper, lower);
        if (MakeCurve(upper, book.scale, page.upper) && MakeCurve(lower, book.scale, page.lower))
            pages.push_back(page);
    }
    if (pages.size() == 2)
        MatchRims(pages[0], pages[1], gutter);
    return pages;
}

double StrayOf(const SRefCurve &curve, const std::vector<PageRims> &pages)
{
    constexpr int samples = 8;
    const auto rowOf = [](const SRefCurve &line, double x) {
        return PolynomialFunction(line.vCoeffs, x);
    };
    const int middle = (curve.iStartX + curve.iEndX) / 2;
    for (const PageRims &page : pages) {
        if (middle < page.upper.iStartX || middle > page.upper.iEndX)
            continue;
        const int first = std::max(curve.iStartX, page.upper.iStartX);
        const int last = std::min(curve.iEndX, page.upper.iEndX);
        // A line of text lies everywhere at the same part of the way from rim to rim.
        double lowest = 1e9, highest = -1e9;
        for (int i = 0; i <= samples; i++) {
            const double x = first + static_cast<double>(last - first) * i / samples;
            const double top = rowOf(page.upper, x), bottom = rowOf(page.lower, x);
            const double part = (rowOf(curve, x) - top) / std::max(1.0, bottom - top);
            lowest = std::min(lowest, part);
            highest = std::max(highest, part);
        }
        return highest - lowest;
    }
    return 0;
}

} // namespace pagecam
