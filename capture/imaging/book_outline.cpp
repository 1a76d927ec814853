#include "capture/imaging/book_outline.h"

#include "capture/imaging/edge_map.h"
#include "capture/imaging/picture_tools.h"
#include "capture/imaging/steps.h"

#include <opencv2/imgproc.hpp>

#include <algorithm>

namespace pagecam
{

namespace
{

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

// The largest region with edges around it. Where the print is as dark as the desk, they may have
// gaps: the wider, the coarser the region.
BookOutline FindOutline(const cv::Mat &edges, int gap)
{
    const cv::Mat element = cv::getStructuringElement(cv::MORPH_ELLIPSE, {gap, gap});
    cv::Mat closed;
    cv::dilate(edges, closed, element);
    cv::Mat region = Enclosed(closed);
    cv::erode(region, region, element);
    // The rim of a shadow runs on over the desk as a thin line.
    cv::morphologyEx(region, region, cv::MORPH_OPEN,
                     cv::getStructuringElement(cv::MORPH_ELLIPSE, {15, 15}));
    BookOutline outline{LargestContour(region), cv::Mat::zeros(edges.size(), CV_8U)};
    if (!outline.contour.empty())
        FillContour(outline.mask, outline.contour, 255);
    return outline;
}

} // namespace

std::vector<BookOutline> FindBookOutlines(const cv::Mat &small)
{
    constexpr double leastShare = 0.1; // of the picture, by a book
    constexpr double alike = 0.01;     // of the area
    constexpr int fewestRows = 60;
    std::vector<BookOutline> books;
    if (std::min(small.cols, small.rows) < fewestRows)
        return books;
    cv::Mat smooth;
    cv::medianBlur(small, smooth, 5);
    const EdgeMap all = FindThinEdges(smooth);
    for (const int timesGrain : {1, 2, 4}) {
        const int weakest = std::max(2 * EdgeMap::weakest, timesGrain * all.grain);
        const cv::Mat edges = (all.direction > 0) & (all.strength >= weakest);
        for (const int gap : {7, 15}) {
            const BookOutline book = FindOutline(edges, gap);
            const double area = cv::countNonZero(book.mask);
            const auto isLike = [&](const BookOutline &other) {
                return std::abs(cv::countNonZero(other.mask) - area) < alike * area;
            };
            if (area < leastShare * static_cast<double>(small.total()) ||
                std::any_of(books.begin(), books.end(), isLike))
                continue;
            ShowStep("outline", book.mask);
            books.push_back(book);
        }
    }
    return books;
}

} // namespace pagecam
