#include "capture/imaging/book_search.h"

#include "capture/imaging/book_fit.h"
#include "capture/imaging/book_gutter.h"
#include "capture/imaging/book_outline.h"
#include "capture/imaging/book_rows.h"
#include "capture/imaging/geometry.h"
#include "capture/imaging/picture_tools.h"
#include "capture/imaging/steps.h"
#include "capture/imaging/surface_steps.h"

#include <opencv2/imgproc.hpp>

#include <algorithm>
#include <functional>
#include <iterator>
#include <optional>
#include <tuple>

namespace pagecam
{

namespace
{

double AreaOf(const BookShape &shape)
{
    return shape[BookShape::HalfHeight] *
           (shape[BookShape::LeftWidth] + shape[BookShape::RightWidth]);
}

// What lies far from where it is expected is believed less.
double Belief(double offset, double spread)
{
    return 1 / (1 + offset * offset / (spread * spread));
}

BookShape LaidInto(cv::RotatedRect box, cv::Size picture)
{
    if (box.angle < -45) {
        box.angle += 90;
        std::swap(box.size.width, box.size.height);
    }
    const double unit = picture.width;
    BookShape shape;
    shape[BookShape::Turn] = box.angle * CV_PI / 180;
    shape[BookShape::CentreX] = (box.center.x + 0.5 - picture.width / 2.0) / unit;
    shape[BookShape::CentreY] = (box.center.y + 0.5 - picture.height / 2.0) / unit;
    shape[BookShape::HalfHeight] = box.size.height / 2 / unit;
    shape[BookShape::LeftWidth] = shape[BookShape::RightWidth] = box.size.width / 2 / unit;
    return shape;
}

// How far outwards of the place the region ends.
bool FindRim(const cv::Mat &region, const RimPlace &place, int reach, int &outwards)
{
    const cv::Rect frame({}, region.size());
    const auto isInside = [&](int way) {
        const cv::Point at = place.at + place.outwards * way;
        return frame.contains(at) && region.at<uchar>(at);
    };
    const bool inside = isInside(0);
    for (int way = 1; way <= reach; way++) {
        outwards = inside ? way : -way;
        if (isInside(outwards) != inside)
            return true;
    }
    return false;
}

// Lays the shape into a region: first as a flat book, so that dents in the region don't bend it.
BookShape FitToRegion(const BookOutline &outline)
{
    constexpr double flat = 1000;
    BookFit fit(LaidInto(MinAreaRect(outline.contour), outline.mask.size()), outline.mask.size());
    for (const auto &[reach, stiffness] : {std::pair(0.15, flat), std::pair(0.06, 1.0)}) {
        const int pixels = cvRound(outline.mask.cols * reach);
        for (int round = 0; round < 8; round++) {
            for (const RimPlace &place : fit.Outline()) {
                int outwards = 0;
                if (FindRim(outline.mask, place, pixels, outwards))
                    fit.PullRim(place, outwards, Belief(outwards, pixels / 4.0));
            }
            fit.Step(stiffness);
        }
    }
    return fit.Shape();
}

void PullToEdges(BookFit &fit, const std::vector<RimPlace> &places, const SurfaceSteps &steps,
                 int reach)
{
    for (const RimPlace &place : places) {
        const SurfaceSteps::Step edge = steps.FindHighest(place.at, place.outwards, reach);
        if (edge.height > 0)
            fit.PullRim(place, edge.offset, Belief(edge.offset, std::max(1.0, reach / 4.0)));
    }
}

// The straight line on which most of the distances from a side of the outline lie; along the side,
// at equal steps. Empty when it isn't nearly all of them.
std::vector<double> LineThrough(const std::vector<std::optional<int>> &distances)
{
    constexpr double alike = 1.5, nearlyAll = 0.85; // pixels
    const size_t count = distances.size();
    size_t most = static_cast<size_t>(nearlyAll * static_cast<double>(count));
    std::vector<double> best;
    for (size_t i = 0; i < count; i++)
        for (size_t k = i + count / 2; k < count; k++) {
            if (!distances[i] || !distances[k])
                continue;
            const double slope = (*distances[k] - *distances[i]) / static_cast<double>(k - i);
            std::vector<double> line;
            size_t agree = 0;
            for (size_t at = 0; at < count; at++) {
                line.push_back(*distances[i] +
                               slope * (static_cast<double>(at) - static_cast<double>(i)));
                agree += distances[at] && std::abs(*distances[at] - line[at]) <= alike;
            }
            if (agree > most) {
                most = agree;
                best = line;
            }
        }
    return best;
}

// A photograph's edge is often clearer than that of the thin white margin around it: where another
// one runs further out along a whole side of a page, the paper ends there. False when there is
// none.
bool PullToOuterEdges(BookFit &fit, const SurfaceSteps &steps, int farthest)
{
    constexpr int near = 2, clear = 35; // pixels and gray levels
    constexpr double further = 3.5;
    using Side = std::function<bool(const RimPlace &)>;
    const Side sides[] = {[](const RimPlace &place) { return place.along == -1; },
                          [](const RimPlace &place) { return place.along == 1; },
                          [](const RimPlace &place) { return place.down == 0 && place.along < 0; },
                          [](const RimPlace &place) { return place.down == 0 && place.along > 0; },
                          [](const RimPlace &place) { return place.down == 1 && place.along < 0; },
                          [](const RimPlace &place) { return place.down == 1 && place.along > 0; }};
    const std::vector<RimPlace> outline = fit.Outline();
    bool wasFound = false;
    for (const Side &isOnSide : sides) {
        std::vector<RimPlace> side;
        std::copy_if(outline.begin(), outline.end(), std::back_inserter(side), isOnSide);
        std::vector<std::optional<int>> distances;
        for (const RimPlace &place : side) {
            const SurfaceSteps::Step edge =
                steps.FindOutermost(place.at, place.outwards, {-near, farthest}, clear);
            distances.push_back(edge.height > 0 ? std::optional(edge.offset) : std::nullopt);
        }
        const std::vector<double> line = LineThrough(distances);
        if (line.empty() || std::max(line.front(), line.back()) < further) {
            PullToEdges(fit, side, steps, near);
            continue;
        }
        wasFound = true;
        for (size_t i = 0; i < side.size(); i++)
            fit.PullRim(side[i], line[i], 1);
    }
    return wasFound;
}

// How well the edges in the picture speak for an outline.
FoundBook Judge(const BookFit &fit, const cv::Mat &small)
{
    constexpr int clear = 60; // a step that leaves no doubt
    constexpr int reach = 6, near = 2;
    FoundBook book;
    book.shape = fit.Shape();
    const SurfaceSteps steps(small, near);
    const std::vector<RimPlace> outline = fit.Outline();
    for (const RimPlace &place : outline) {
        const SurfaceSteps::Step edge = steps.FindHighest(place.at, place.outwards, reach);
        if (edge.height == 0 || std::abs(edge.offset) > near)
            continue;
        book.support += 1;
        book.clearness += static_cast<double>(std::min(edge.height, clear)) / clear;
    }
    book.support /= static_cast<double>(outline.size());
    book.clearness /= static_cast<double>(outline.size());
    return book;
}

// Moves the outline onto the edges beside it. The reach is a share of the picture's width: the edge
// of a photograph or a frame on the page is seldom nearer to the page's own.
FoundBook FitToEdges(const cv::Mat &small, const BookShape &start)
{
    BookFit fit(start, small.size());
    for (const auto &[reach, band, rounds] :
         {std::tuple(0.012, 4, 5), std::tuple(0.01, 3, 2), std::tuple(0.006, 2, 4)}) {
        const SurfaceSteps steps(small, band);
        for (int round = 0; round < rounds; round++) {
            PullToEdges(fit, fit.Outline(), steps, std::max(2, cvRound(reach * small.cols)));
            fit.Step();
        }
    }
    constexpr double farthest = 0.025; // a margin outside a photograph
    const SurfaceSteps steps(small, 2);
    if (PullToOuterEdges(fit, steps, cvRound(farthest * small.cols))) {
        fit.Step();
        for (int round = 0; round < 4; round++) {
            PullToEdges(fit, fit.Outline(), steps, 3);
            fit.Step();
        }
    }
    return Judge(fit, small);
}

// Of a book, one page alone has edges all around, too. But a little beside the book's own edge,
// there may be the grain of the desk.
bool IsBetter(const FoundBook &book, const FoundBook &other)
{
    constexpr double wellSupported = 0.75, muchLarger = 1.4;
    const double size = AreaOf(book.shape) / std::max(1e-9, AreaOf(other.shape));
    if (std::min(book.support, other.support) > wellSupported &&
        (size > muchLarger || size < 1 / muchLarger))
        return size > 1;
    return book.clearness > other.clearness;
}

// The pages of a book rise out of its spine, even where photographs hide its shadow.
bool RisesFromSpine(const BookShape &shape)
{
    constexpr double beside = 0.1, least = 0.01;
    return std::min(shape.HeightAt(-beside), shape.HeightAt(beside)) > least;
}

// The rows of the print tell more exactly than the outline how the pages bend: that may be the
// outline of a cover.
void FitToPrint(const cv::Mat &photograph, const cv::Mat &small, FoundBook &book)
{
    constexpr double scale = 0.5;
    constexpr double rowWeight = 100, rowSpread = 0.3;   // rows are measured to a tenth of a pixel,
    constexpr double spineWeight = 0.1, spineSpread = 6; // the spine only to some pixels
    const FlatGrid grid(book.shape, photograph.size(), scale);
    const cv::Mat flat = grid.Flatten(photograph, {0, grid.Size().width});
    ShowStep("flattened by its outline", flat);
    BookFit fit(book.shape, small.size());
    const double height = 2 * book.shape[BookShape::HalfHeight] * small.cols;
    for (const RowStep &step : MeasureRows(ToGray(flat), grid)) {
        const double lower = step.lower * height;
        fit.PullRow(step.first, step.second, step.down, lower,
                    rowWeight * Belief(lower, rowSpread));
    }
    const int supposed = grid.ColumnOf(0), gutter = FindGutter(flat, supposed);
    if (gutter >= 0) {
        const double right = (gutter - supposed) * small.cols / (scale * photograph.cols);
        fit.PullSpine(right, spineWeight * Belief(right, spineSpread));
    }
    PullToEdges(fit, fit.Outline(), SurfaceSteps(small, 2), 4);
    fit.Step();
    book.shape = fit.Shape();
    book.hasSpine = gutter >= 0 || RisesFromSpine(book.shape);
}

} // namespace

FoundBook FindBook(const cv::Mat &photograph)
{
    constexpr int rounds = 2;
    const cv::Mat small = Shrink(photograph, BookOutline::scale);
    FoundBook best;
    for (const BookOutline &outline : FindBookOutlines(small)) {
        const FoundBook book = FitToEdges(small, FitToRegion(outline));
        if (IsBetter(book, best))
            best = book;
    }
    for (int round = 0; round < rounds && best.IsSupported(); round++)
        FitToPrint(photograph, small, best);
    return best;
}

} // namespace pagecam
