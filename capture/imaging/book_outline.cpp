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

} // namespace

std::vector<BookOutline> FindBookOutlines(const cv::Mat &picture)
{
    constexpr double leastShare = 0.1; // of the picture, by a book
    constexpr int fewestRows = 60;
    std::vector<BookOutline> books;
    const cv::Mat small = Shrink(picture, BookOutline().scale);
    if (std::min(small.cols, small.rows) < fewestRows)
        return books;
    cv::Mat smooth;
    cv::medianBlur(small, smooth, 5);
    const EdgeMap all = FindThinEdges(smooth);
    // The outline may have gaps, where the print is as dark as the desk: the wider they may be, the
    // coarser the outline.
    for (const int times : {1, 2, 4}) {
        for (const int gap : {7, 15}) {
            const cv::Mat edges =
                (all.direction > 0) &
                (all.strength >= std::max(2 * EdgeMap::weakest, times * all.grain));
            const cv::Mat element = cv::getStructuringElement(cv::MORPH_ELLIPSE, {gap, gap});
            cv::Mat closed;
            cv::dilate(edges, closed, element);
            cv::Mat region = Enclosed(closed);
            cv::erode(region, region, element);
            // The rim of a shadow runs on over the desk as a thin line.
            cv::morphologyEx(region, region, cv::MORPH_OPEN,
                             cv::getStructuringElement(cv::MORPH_ELLIPSE, {15, 15}));
            const std::vector<cv::Point> contour = LargestContour(region);
            if (contour.empty() || cv::contourArea(contour) < leastShare * small.total())
                continue;
            const double area = cv::contourArea(contour);
            const auto isLike = [&](const BookOutline &other) {
                return std::abs(cv::contourArea(other.contour) - area) < 0.01 * area;
            };
            if (std::any_of(books.begin(), books.end(), isLike))
                continue;
            BookOutline book;
            book.contour = contour;
            book.mask = cv::Mat::zeros(small.size(), CV_8U);
            FillContour(book.mask, contour, 255);
            books.push_back(book);
        }
    }
    return books;
}

} // namespace pagecam
