/*
 * Turns the rough outline that a map gives of a sheet into one that follows the edges in the
 * picture. The corners are fitted to the map alone, then print is wiped out and each side moves by
 * itself to the clearest edge within reach, or outwards if there is none. Neighbouring sides are
 * crossed for the final corners. There is no result if the map disagrees before or after this, or
 * if fewer than two sides were seen.
 */
#include "capture/imaging/mapped_sheet.h"

#include "capture/imaging/geometry.h"
#include "capture/imaging/picture_tools.h"
#include "capture/imaging/side_steps.h"

#include <opencv2/imgproc.hpp>

#include <algorithm>
#include <cmath>

namespace
{

using Corners = std::array<cv::Point2f, 4>;

// Writing and lines on the sheet are gone, its own edges remain.
cv::Mat WithoutPrint(const cv::Mat &picture, const Corners &sheet)
{
    constexpr double darkPaper = 110;
    constexpr int largestLetter = 11;
    cv::Mat inside = cv::Mat::zeros(picture.size(), CV_8U), clean;
    FillContour(inside, {sheet.begin(), sheet.end()}, 255);
    const cv::Scalar colour = cv::mean(picture, inside);
    // Closing removes dark details narrower than 11 pixels from light paper; opening does the same
    // for light details on dark paper.
    const bool isDark = (colour[0] + colour[1] + colour[2]) / 3 < darkPaper;
    cv::morphologyEx(picture, clean, isDark ? cv::MORPH_OPEN : cv::MORPH_CLOSE,
                     cv::Mat::ones(largestLetter, largestLetter, CV_8U));
    cv::blur(clean, clean, {3, 3});
    return clean;
}

// The four corners that agree best with the map.
Corners FitToMap(const PageMap &map)
{
    constexpr int mostRounds = 20;
    const std::vector<cv::Point2f> region = map.Region();
    Corners corners{};
    if (region.empty())
        return corners;
    MinAreaRect(region).points(corners.data());
    double best = map.Agreement(corners);
    // Steps are a whole, a half and a quarter of a cell; an eighth is below the limit. Only moves
    // that raise the agreement are kept, so the result is never worse than the first rectangle.
    for (float step = map.CellSize(); step > map.CellSize() / 5; step /= 2) {
        bool isBetter = true;
        for (int round = 0; isBetter && round < mostRounds; round++) {
            isBetter = false;
            for (size_t i = 0; i < 8; i++) // each corner, then each side
                for (const cv::Point2f way : {cv::Point2f(1, 0), {-1, 0}, {0, 1}, {0, -1}}) {
                    Corners moved = corners;
                    moved[i % 4] += way * step;
                    // For i = 5 corners 1 and 2 move together, which shifts the side without
                    // turning it.
                    if (i > 3)
                        moved[(i + 1) % 4] += way * step;
                    const double agreement = map.Agreement(moved);
                    if (agreement > best) {
                        best = agreement;
                        corners = moved;
                        isBetter = true;
                    }
                }
        }
    }
    return corners;
}

// Moves a side, which ends at two corners, onto the clearest edge nearby. False: there is none.
bool MoveToEdge(const cv::Mat &smooth, cv::Point2f &from, cv::Point2f &to, int reach)
{
    constexpr double leastHeight = 1.2, leastClear = 0.75;
    constexpr int stride = 2;
    const cv::Point2f way = (to - from) / cv::norm(to - from), across(way.y, -way.x);
    // A better try overwrites from and to, so offsets are counted from copies. The ends shift
    // separately, which lets the side turn.
    const cv::Point2f start = from, end = to;
    double best = 0;
    const auto tryAt = [&](int a, int b) {
        const cv::Point2f first = start + across * a, second = end + across * b;
        const SideStep step = StepAlong(smooth, first, second);
        if (step.height < leastHeight || step.clear < leastClear)
            return;
        // This is 0 for no shift and 1 with both ends at full reach, which halves the score. The
        // fourth power weighs clearness above height: 0.9 counts as 0.66, 0.75 as 0.32.
        const double far = static_cast<double>(a * a + b * b) / (2.0 * reach * reach);
        const double score = step.height * std::pow(step.clear, 4) / (1 + far);
        if (score > best) {
            best = score;
            from = first;
            to = second;
        }
    };
    for (int a = -reach; a <= reach; a += stride)
        for (int b = -reach; b <= reach; b += stride)
            tryAt(a, b);
    return best > 0;
}

// Both ends must be near the same border; a side that only ends there doesn't count.
bool IsAtBorder(cv::Point2f from, cv::Point2f to, cv::Size picture, float near)
{
    const auto right = static_cast<float>(picture.width),
               bottom = static_cast<float>(picture.height);
    return (from.x < near && to.x < near) || (from.y < near && to.y < near) ||
           (from.x > right - near && to.x > right - near) ||
           (from.y > bottom - near && to.y > bottom - near);
}

// The normal's direction depends on the order of the ends, so it is turned away from the centre.
void MoveOutwards(cv::Point2f &from, cv::Point2f &to, const Corners &corners, float distance)
{
    const cv::Point2f centre = (corners[0] + corners[1] + corners[2] + corners[3]) / 4;
    const cv::Point2f way = (to - from) / cv::norm(to - from);
    cv::Point2f outwards(way.y, -way.x);
    if (outwards.dot(from - centre) < 0)
        outwards = -outwards;
    from += outwards * distance;
    to += outwards * distance;
}

// Where the endless lines through a, b and c, d meet, even beyond those points. They must not be
// parallel, or the divisor is 0.
cv::Point2f Cross(cv::Point2f a, cv::Point2f b, cv::Point2f c, cv::Point2f d)
{
    const cv::Point2f first = b - a, second = d - c;
    return a + first * static_cast<float>((c - a).cross(second) / first.cross(second));
}

} // namespace

std::optional<Sheet> FindMappedSheet(const cv::Mat &picture, const PageMap &map)
{
    constexpr double leastAgreement = 0.8;
    const Corners rough = FitToMap(map);
    if (map.Agreement(rough) < leastAgreement)
        return {};
    const cv::Mat smooth = WithoutPrint(picture, rough);
    const int reach = cvRound(1.3f * map.CellSize());
    std::array<std::pair<cv::Point2f, cv::Point2f>, 4> sides;
    int seen = 0;
    for (size_t i = 0; i < 4; i++) {
        // These names refer to the entry in sides, so the moves below are kept there, while rough
        // stays unchanged for the other sides.
        auto &[from, to] = sides[i] = {rough[i], rough[(i + 1) % 4]};
        if (MoveToEdge(smooth, from, to, reach))
            seen++;
        else
            MoveOutwards(from, to, rough,
                         IsAtBorder(from, to, picture.size(), map.CellSize()) ? 2 * map.CellSize()
                                                                              : map.CellSize() / 2);
    }
    if (seen < 2) // it fills the picture
        return {};
    Sheet sheet;
    for (size_t i = 0; i < 4; i++) {
        // Side i starts at corner i, where the side before it ends; for corner 0 that is side 3.
        const auto &[a, b] = sides[(i + 3) % 4];
        const auto &[c, d] = sides[i];
        sheet.corners[i] = Cross(a, b, c, d);
    }
    // The sides moved independently, so their crossings may have left the mapped region.
    if (map.Agreement(sheet.corners) < leastAgreement)
        return {};
    return sheet;
}
