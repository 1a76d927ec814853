#include "capture/imaging/sheets/captions.h"

#include "capture/imaging/basics/picture_tools.h"
#include "capture/imaging/basics/quantile.h"
#include "capture/imaging/basics/steps.h"

#include <opencv2/imgproc.hpp>

#include <algorithm>
#include <array>
#include <cmath>

namespace
{

constexpr float finer = 2; // than the shrunk picture: lengths here are pixels of such a one
constexpr int noise = 16, clearInk = 55; // gray levels

// The ground's colour in the light of each place, also where something else lies.
cv::Mat LitGround(const cv::Mat &picture, const cv::Vec3f &ground)
{
    constexpr double coarse = 1.0 / 16;
    cv::Mat3b lit;
    cv::medianBlur(Shrink(picture, coarse), lit, 7);
    for (cv::Vec3b &colour : lit)
        if (!IsSameSurface(ground, colour))
            colour = ground;
    cv::resize(lit, lit, picture.size());
    return lit;
}

// How much each pixel stands out from the ground. Nothing when that is grained or patterned.
cv::Mat ContrastWithGround(const CloseView &view, const Sheet &outline, const cv::Vec3f &ground)
{
    constexpr double leastBare = 0.8;
    cv::Mat picture = Shrink(view.photograph, finer * view.scale), difference;
    if (picture.channels() == 1)
        cv::cvtColor(picture, picture, cv::COLOR_GRAY2BGR);
    cv::absdiff(picture, LitGround(picture, ground), difference);
    difference = BrightestChannel(difference);
    cv::Mat outside(picture.size(), CV_8U, cv::Scalar(255));
    std::vector<cv::Point> corners;
    for (const cv::Point2f &corner : outline.corners)
        corners.emplace_back(corner * finer);
    FillContour(outside, corners, 0);
    if (cv::countNonZero((difference <= noise) & outside) < leastBare * cv::countNonZero(outside))
        return {};
    ShowStep("contrast with the ground", difference);
    return difference;
}

// Of a blot of ink, along a direction and across it.
struct Box
{
    Box(const std::vector<cv::Point> &blot, cv::Point2f way)
    {
        for (const cv::Point2f point : blot) {
            const auto along = way.dot(point), across = static_cast<float>(way.cross(point));
            left = std::min(left, along);
            right = std::max(right, along + 1);
            top = std::min(top, across);
            bottom = std::max(bottom, across + 1);
        }
    }
    float Height() const { return bottom - top; }

    // Or a few that have run together.
    bool MayBeLetter() const
    {
        constexpr float lowest = 4, highest = 80, widest = 5;
        return Height() >= lowest && Height() <= highest && right - left <= widest * Height();
    }
    bool MayFollow(const Box &last) const
    {
        constexpr float mostGap = 1.1f, leastShared = 0.45f; // of the higher one
        const float height = std::max(Height(), last.Height());
        return left - last.right <= mostGap * height &&
               std::min(bottom, last.bottom) - std::max(top, last.top) >= leastShared * height;
    }

    float left = HUGE_VALF, right = -HUGE_VALF, top = HUGE_VALF, bottom = -HUGE_VALF;
};

using Row = std::vector<Box>;

std::vector<Row> FindRows(const std::vector<std::vector<cv::Point>> &blots, cv::Point2f way)
{
    std::vector<Box> letters;
    for (const std::vector<cv::Point> &blot : blots)
        if (const Box box(blot, way); box.MayBeLetter())
            letters.push_back(box);
    std::sort(letters.begin(), letters.end(),
              [](const Box &a, const Box &b) { return a.left < b.left; });
    std::vector<Row> rows;
    for (const Box &letter : letters) {
        const auto row = std::find_if(rows.begin(), rows.end(), [&letter](const Row &each) {
            return letter.MayFollow(each.back());
        });
        (row == rows.end() ? rows.emplace_back() : *row).push_back(letter);
    }
    return rows;
}

// Whether most letters end at the same height: nobody lays a card down that exactly along the
// writing on a mat, and crumbs don't lie so.
bool AreLevel(const Row &row, float Box::*end)
{
    constexpr double most = 0.65;
    constexpr size_t enough = 15; // over a long line, the least turn adds up
    const float tolerance = 1.2f + 0.04f * row.front().Height();
    std::vector<float> ends;
    for (size_t i = 0; i < std::min(row.size(), enough); i++)
        ends.push_back(row[i].*end);
    const float usual = Median(ends);
    for (float &each : ends)
        each = std::abs(each - usual);
    return Quantile(ends, most) <= tolerance;
}

// Letters differ; the dots of a cloth and the marks of a ruler don't. Bold ones run together.
bool AreLetters(const Row &row)
{
    constexpr size_t fewestBlots = 3;
    constexpr float fewest = 5, unlike = 1.15f, bold = 10;
    std::vector<float> widths;
    float letters = 0;
    for (const Box &blot : row) {
        widths.push_back(blot.right - blot.left);
        letters += blot.Height() < bold ? 1 : std::max(1.0f, widths.back() / blot.Height());
    }
    const auto [narrowest, widest] = std::minmax_element(widths.begin(), widths.end());
    return row.size() >= fewestBlots && letters >= fewest && *widest > unlike * *narrowest + 1 &&
           (AreLevel(row, &Box::bottom) || AreLevel(row, &Box::top));
}

// A row of letters where it lies in the picture.
class Line
{
public:
    Line(const Row &row, cv::Point2f way) : m_box(row.front()), m_way(way)
    {
        for (const Box &letter : row) {
            m_box.right = std::max(m_box.right, letter.right);
            m_box.top = std::min(m_box.top, letter.top);
            m_box.bottom = std::max(m_box.bottom, letter.bottom);
        }
    }

    cv::Point2f First() const { return At(m_box.left, m_box.top); }
    cv::Point2f Last() const { return At(m_box.right, m_box.bottom); }

    // Grain, and what is printed in nearly the ground's colour, falls into faint blots.
    bool IsClear(const cv::Mat &contrast) const
    {
        return ContrastAlong(contrast, (m_box.top + m_box.bottom) / 2) >= clearInk;
    }
    int BareSides(const cv::Mat &contrast) const
    {
        constexpr float room = 3;
        return (ContrastAlong(contrast, m_box.top - room) <= noise) +
               (ContrastAlong(contrast, m_box.bottom + room) <= noise);
    }

private:
    cv::Point2f At(float along, float across) const
    {
        return m_way * along + cv::Point2f(-m_way.y, m_way.x) * across;
    }

    // That a tenth of the way has at least.
    int ContrastAlong(const cv::Mat &contrast, float across) const
    {
        cv::LineIterator pixel(contrast, At(m_box.left, across), At(m_box.right, across));
        std::vector<uchar> levels;
        for (int i = 0; i < pixel.count; i++, ++pixel)
            levels.push_back(**pixel);
        return levels.empty() ? 0 : Quantile(levels, 0.9);
    }

    Box m_box;
    cv::Point2f m_way;
};

// In which its sides run.
std::array<cv::Point2f, 2> WaysOf(const Sheet &sheet)
{
    const auto &corners = sheet.corners;
    const cv::Point2f along = corners[1] - corners[0] + corners[2] - corners[3],
                      across = corners[3] - corners[0] + corners[2] - corners[1];
    return {along / cv::norm(along), across / cv::norm(across)};
}

} // namespace

bool IsSameSurface(const cv::Vec3f &a, const cv::Vec3f &b)
{
    const double sameTint = std::max(8.0, 0.05 * cv::norm(a)); // gray levels
    constexpr float mostFall = 1.4f;                           // of the light
    const float light = b.dot(a) / std::max(1.0f, a.dot(a));
    return light < mostFall && light > 1 / mostFall && cv::norm(b - a * light) < sameTint;
}

std::vector<cv::Point2f> FindCaptions(const CloseView &view, const Sheet &outline,
                                      const cv::Vec3f &ground)
{
    constexpr double leastMargin = 1.5; // around the writing on a card, in the shrunk picture
    const cv::Mat contrast = ContrastWithGround(view, outline, ground);
    if (contrast.empty())
        return {};
    const auto &corners = outline.corners;
    const auto isCaption = [&](const Line &line) {
        const double first = cv::pointPolygonTest(corners, line.First() / finer, true),
                     last = cv::pointPolygonTest(corners, line.Last() / finer, true);
        // An outline may have been drawn out to the caption, or through it.
        const bool isOutside = std::max(first, last) < -leastMargin;
        return std::min(first, last) <= leastMargin && line.IsClear(contrast) &&
               line.BareSides(contrast) >= (isOutside ? 1 : 2);
    };
    std::vector<cv::Point2f> middles;
    for (const int inkDepth : {32, 95}) { // at the lower one, black letters run together
        const std::vector<std::vector<cv::Point>> blots = OuterContours(contrast > inkDepth);
        for (const cv::Point2f &way : WaysOf(outline))
            for (const Row &row : FindRows(blots, way))
                if (const Line line(row, way); AreLetters(row) && isCaption(line))
                    middles.push_back((line.First() + line.Last()) / (2 * finer));
    }
    return middles;
}
