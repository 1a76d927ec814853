/*
 * Brings a side of a sheet that lies outside the picture back in when a narrow strip of desk shows
 * along the border. EndSide finds where the two neighbouring sides leave the picture, samples the
 * desk's colour next to them, tries pairs of points on them as ends of a new edge, and checks the
 * strip which that edge would give up. The corners are changed in place and last of all, so a side
 * that fails at any step stays as it was.
 */
#include "capture/imaging/sheet_end.h"

#include "capture/imaging/desk_colours.h"
#include "capture/imaging/picture_tools.h"
#include "capture/imaging/side_steps.h"

#include <opencv2/imgproc.hpp>

#include <algorithm>
#include <optional>

namespace
{

// Where a side that runs from a corner inside the picture leaves it.
struct Exit
{
    // The outermost point found in the picture, and the unit vector from there back along the
    // side.
    cv::Point2f at, inwards;
};

std::optional<Exit> FindExit(const cv::Mat &picture, cv::Point2f inside, cv::Point2f outside)
{
    const cv::Rect2f frame(0, 0, static_cast<float>(picture.cols - 1),
                           static_cast<float>(picture.rows - 1));
    // Rect2f leaves out its right and lower bounds, so a point at x = cols - 1 already counts as
    // outside.
    if (!frame.contains(inside) || frame.contains(outside))
        return {};
    const auto length = static_cast<float>(cv::norm(outside - inside));
    const cv::Point2f way = (outside - inside) / length;
    float t = length;
    // Steps back from the outer end pixel by pixel. In a picture 200 pixels wide, a level side
    // from x = 100 to 210.5 leaves at 198.5.
    while (!frame.contains(inside + way * t))
        t--;
    return Exit{inside + way * t, -way};
}

// What lies beside a side of the sheet, shortly before the picture's border.
std::optional<cv::Vec3f> ColourBeside(const cv::Mat &picture, const Exit &exit, cv::Point2f centre)
{
    constexpr float offset = 6, from = 2, to = 50; // pixels
    cv::Point2f outwards(exit.inwards.y, -exit.inwards.x);
    if (outwards.dot(exit.at - centre) < 0)
        outwards = -outwards;
    cv::Vec3f sum(0, 0, 0);
    float count = 0;
    for (float t = from; t < to; t += 2) {
        const cv::Point at = exit.at + exit.inwards * t + outwards * offset;
        // Up to 24 places are tried. Near a corner of the picture many may fall outside it, and
        // fewer than ten give no colour.
        if (!cv::Rect({}, picture.size()).contains(at))
            continue;
        sum += picture.at<cv::Vec3b>(at);
        count++;
    }
    constexpr float fewest = 10;
    return count < fewest ? std::nullopt : std::optional(sum / count);
}

cv::Vec3f ColourBeyond(const cv::Mat &picture, cv::Point2f from, cv::Point2f to, cv::Point2f way)
{
    constexpr int samples = 40;
    cv::Vec3f sum(0, 0, 0);
    for (int i = 0; i < samples; i++) {
        const cv::Point at = from + (to - from) * ((i + 0.5f) / samples) + way * 3;
        sum += picture.at<cv::Vec3b>(
            {std::clamp(at.x, 0, picture.cols - 1), std::clamp(at.y, 0, picture.rows - 1)});
    }
    return sum / samples;
}

bool IsDesk(const cv::Mat &picture, const Sheet &sheet, const std::vector<cv::Point> &beyond)
{
    cv::Mat covered = cv::Mat::zeros(picture.size(), CV_8U), region = covered.clone();
    FillContour(covered, {sheet.corners.begin(), sheet.corners.end()}, 255);
    FillContour(region, beyond, 255);
    return IsColouredAsDesk(picture, covered, region);
}

struct Edge
{
    cv::Point2f from, to;
};

// The clearest edge from one side of the sheet to the other behind which the desk's colour lies.
std::optional<Edge> FindLastEdge(const cv::Mat &smooth, const Exit &first, const Exit &second,
                                 const cv::Vec3f &desk)
{
    constexpr int nearest = 3, farthest = 100, stride = 3; // pixels from the border
    constexpr double leastHeight = 18, leastClear = 0.75, mostUnlike = 0.5;
    std::optional<Edge> found;
    double best = 0;
    // Each end moves on its own, so an edge aslant to the border is found too.
    for (int i = nearest; i <= farthest; i += stride)
        for (int k = nearest; k <= farthest; k += stride) {
            const Edge edge{first.at + first.inwards * i, second.at + second.inwards * k};
            const SideStep step = StepAlong(smooth, edge.from, edge.to);
            if (step.height < leastHeight || step.clear < leastClear ||
                step.height * step.clear <= best)
                continue;
            const cv::Vec3f beyond = ColourBeyond(smooth, edge.from, edge.to, -first.inwards);
            // The tolerance grows with the step: behind one of 40 levels, the colour may be 20
            // away from the desk's. Testing this before best is raised keeps a strong edge with
            // something else behind it from hiding a weaker one.
            if (cv::norm(beyond - desk) > mostUnlike * step.height)
                continue;
            best = step.height * step.clear;
            found = edge;
        }
    return found;
}

void EndSide(const cv::Mat &smooth, Sheet &sheet, size_t side)
{
    cv::Point2f &a = sheet.corners[side], &b = sheet.corners[(side + 1) % 4];
    const std::optional<Exit> first = FindExit(smooth, sheet.corners[(side + 3) % 4], a);
    const std::optional<Exit> second = FindExit(smooth, sheet.corners[(side + 2) % 4], b);
    // Two corners must lie inside and the two of this side outside, so at most one side of a sheet
    // is ever moved.
    if (!first || !second)
        return;
    const cv::Point2f centre = (sheet.corners[0] + sheet.corners[2]) * 0.5f;
    std::optional<cv::Vec3f> desk = ColourBeside(smooth, *first, centre);
    if (!desk)
        desk = ColourBeside(smooth, *second, centre);
    if (!desk)
        return;
    const std::optional<Edge> end = FindLastEdge(smooth, *first, *second, *desk);
    // Here a and b are still the old corners, so the four points go around the strip between the
    // new edge and the old side.
    if (end && IsDesk(smooth, sheet, {end->from, end->to, b, a})) {
        a = end->from;
        b = end->to;
    }
}

} // namespace

void EndBeforeBorder(const cv::Mat &picture, Sheet &sheet)
{
    cv::Mat smooth;
    cv::blur(picture, smooth, {3, 3});
    for (size_t side = 0; side < 4; side++)
        EndSide(smooth, sheet, side);
}
