#include "capture/imaging/book_search.h"

#include "capture/imaging/book_fit.h"
#include "capture/imaging/book_gutter.h"
#include "capture/imaging/book_outline.h"
#include "capture/imaging/book_rows.h"
#include "capture/imaging/geometry.h"
#include "capture/imaging/picture_tools.h"

#include <opencv2/imgproc.hpp>

#include <algorithm>

namespace pagecam
{

namespace
{

// How much the colour changes from one side of a line to the other: the edge of a sheet is a step
// from surface to surface, the grain of a desk, writing and frames are lines.
class Steps
{
public:
    Steps(const cv::Mat &picture, int half) : m_half(half)
    {
        const int size = half / 2 * 2 + 1;
        cv::blur(picture, m_smooth, {size, size});
    }
    int At(cv::Point2d at, cv::Point2d across) const
    {
        const cv::Vec3b a = Colour(at + across * m_half), b = Colour(at - across * m_half);
        return std::max({std::abs(a[0] - b[0]), std::abs(a[1] - b[1]), std::abs(a[2] - b[2])});
    }

private:
    cv::Vec3b Colour(cv::Point2d at) const
    {
        return m_smooth.at<cv::Vec3b>(std::clamp(cvRound(at.y), 0, m_smooth.rows - 1),
                                      std::clamp(cvRound(at.x), 0, m_smooth.cols - 1));
    }

    cv::Mat m_smooth;
    int m_half; // of the width of the step, in pixels
};

constexpr int leastStep = 8; // gray levels

// The strongest step within reach. False when there is none.
bool FindStep(const Steps &steps, const RimPlace &place, int reach, int &outwards)
{
    int strongest = leastStep;
    for (int way = -reach; way <= reach; way++) {
        const int step = steps.At(place.at + place.outwards * way, place.outwards);
        if (step > strongest) {
            strongest = step;
            outwards = way;
        }
    }
    return strongest > leastStep;
}

double Confidence(double offset, double spread)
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

double AreaOf(const BookShape &shape)
{
    return shape[BookShape::HalfHeight] *
           (shape[BookShape::LeftWidth] + shape[BookShape::RightWidth]);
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

// Lays the shape into a region. First as a flat book, so that dents in the region don't bend it.
BookShape FitToRegion(const BookOutline &outline)
{
    constexpr int steps = 16;
    const int width = outline.mask.cols;
    BookFit fit(LaidInto(MinAreaRect(outline.contour), outline.mask.size()), outline.mask.size());
    for (int i = 0; i < steps; i++) {
        const bool isFlat = i < steps / 2;
        const int reach = cvRound(width * (isFlat ? 0.15 : 0.06));
        for (const RimPlace &place : fit.Outline()) {
            int outwards = 0;
            if (FindRim(outline.mask, place, reach, outwards))
                fit.PullRim(place, outwards, Confidence(outwards, reach / 4.0));
        }
        fit.Step(isFlat ? 1000 : 1);
    }
    return fit.Shape();
}

// Moves the outline onto the edges beside it.
FoundBook FitToEdges(const cv::Mat &small, const BookShape &start)
{
    BookFit fit(start, small.size());
    for (const auto &[reach, half, rounds] :
         {std::tuple(0.012, 4, 5), std::tuple(0.01, 3, 2), std::tuple(0.006, 2, 4)}) {
        const Steps steps(small, half);
        const int pixels = std::max(2, cvRound(reach * small.cols));
        for (int i = 0; i < rounds; i++) {
            for (const RimPlace &place : fit.Outline()) {
                int outwards = 0;
                if (FindStep(steps, place, pixels, outwards))
                    fit.PullRim(place, outwards, Confidence(outwards, std::max(1.0, pixels / 4.0)));
            }
            fit.Step();
        }
    }
    FoundBook book;
    book.shape = fit.Shape();
    const Steps steps(small, 2);
    const std::vector<RimPlace> outline = fit.Outline();
    for (const RimPlace &place : outline) {
        int outwards = 0;
        book.support += FindStep(steps, place, 6, outwards) && std::abs(outwards) <= 2;
    }
    book.support /= static_cast<double>(outline.size());
    return book;
}

static double env(const char *n, double d)
{
    return getenv(n) ? atof(getenv(n)) : d;
}
} // namespace

// The rows of the print tell more exactly than the outline how the pages bend, which may be that of
// a cover.
void FitToPrint(const cv::Mat &picture, const cv::Mat &small, FoundBook &book)
{
    constexpr double scale = 0.5;
    for (int round = 0; round < env("ROUNDS", 2); round++) {
        const FlatGrid grid(book.shape, picture.size(), scale);
        const cv::Mat flat = grid.Flatten(picture, {0, grid.Size().width});
        const std::vector<RowStep> steps = MeasureRows(ToGray(flat), grid);
        BookFit fit(book.shape, small.size());
        const double height = 2 * book.shape[BookShape::HalfHeight] * small.cols;
        double sum = 0;
        for (const RowStep &step : steps) {
            const double lower = step.lower * height;
            fit.PullRow(step.first, step.second, step.down, lower,
                        env("ROWS", 100) * Confidence(lower, env("SPREAD", 0.15)));
            sum += std::abs(lower);
        }
        if (getenv("SAY"))
            printf("rows %zu mean %.3f\n", steps.size(), sum / steps.size());
        const int supposed = grid.ColumnOf(0), gutter = FindGutter(flat, supposed);
        book.hasSpine = gutter >= 0;
        if (book.hasSpine) {
            const double right = (gutter - supposed) * small.cols / (scale * picture.cols);
            fit.PullSpine(right, env("SPINE", 0.1) * Confidence(right, env("FAR", 6)));
        }
        const Steps edges(small, 2);
        for (const RimPlace &place : fit.Outline()) {
            int outwards = 0;
            if (FindStep(edges, place, 4, outwards))
                fit.PullRim(place, outwards, Confidence(outwards, 1));
        }
        fit.Step();
        book.shape = fit.Shape();
    }
}

// Of a book, one page alone has edges all around, too.
FoundBook FindBook(const cv::Mat &picture)
{
    constexpr double wellSupported = 0.85;
    FoundBook best;
    const std::vector<BookOutline> outlines = FindBookOutlines(picture);
    const cv::Mat small = outlines.empty() ? cv::Mat() : Shrink(picture, outlines[0].scale);
    for (const BookOutline &outline : outlines) {
        const FoundBook book = FitToEdges(small, FitToRegion(outline));
        const bool isLarger = AreaOf(book.shape) > AreaOf(best.shape);
        if (std::min(best.support, book.support) > wellSupported ? isLarger
                                                                 : book.support > best.support)
            best = book;
    }
    if (best.support > 0)
        FitToPrint(picture, small, best);
    return best;
}

} // namespace pagecam
