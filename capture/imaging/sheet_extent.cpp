/*
 * Moves the sides of a sheet outwards where the outline found so far stops at something printed on
 * it. A first pass compares the colours across all four sides and takes in a frame of even width.
 * A second pass starts from those corners and treats each side by itself: it follows the two
 * neighbouring sides past their ends, looks for an edge that joins them further out, and refuses
 * the gain if it looks like desk. Sides are handled in order and in place, so later ones build on
 * corners that earlier ones have moved.
 */
#include "capture/imaging/sheet_extent.h"

#include "capture/imaging/desk_colours.h"
#include "capture/imaging/picture_tools.h"

#include <opencv2/imgproc.hpp>

#include <algorithm>
#include <cmath>
#include <numeric>
#include <vector>

namespace
{

// All lengths are pixels of the small picture.
constexpr double leastStep = 18; // gray levels, between a sheet and what lies beside it
constexpr int beside = 4;        // from an edge to the colours on either side
constexpr int shortest = 8;      // by which two sides run on
// Added to the length followed when the sides run out of the picture, so that the new corners lie
// past its border.
constexpr int beyondPicture = 40;

bool IsEdge(const cv::Mat &picture, cv::Point2f at, cv::Point2f outwards)
{
    const cv::Rect frame({}, picture.size());
    // The edge may be two pixels off: the pairs compared lie at -4 and 4, -6 and 2, -2 and 6. As
    // these mirror each other, it hardly matters which way the normal points. A difference in one
    // channel is enough.
    for (const float offset : {0.0f, -2.0f, 2.0f}) {
        const cv::Point in = at + outwards * (offset - beside);
        const cv::Point out = at + outwards * (offset + beside);
        if (frame.contains(in) && frame.contains(out) &&
            cv::norm(picture.at<cv::Vec3b>(in), picture.at<cv::Vec3b>(out), cv::NORM_INF) >=
                leastStep)
            return true;
    }
    return false;
}

// A side of a sheet, which may run on beyond its end.
struct Side
{
    // The two points must differ, as their distance is divided by. The members are initialised in
    // the order of their declaration, so way has to stand before outwards, which is made from it.
    Side(cv::Point2f from, cv::Point2f to, cv::Point2f other)
        : end(to), way((to - from) / cv::norm(to - from)), outwards(way.y, -way.x)
    {
        if (outwards.dot(other - to) > 0)
            outwards = -outwards;
    }

    // Zero is the corner itself, and negative distances lead back along the side.
    cv::Point2f At(float beyond) const { return end + way * beyond; }

    cv::Point2f end, way, outwards;
};

// How far two sides run on together beyond their ends.
struct Extension
{
    int length = 0;
    bool leavesPicture = false;
};

// Walks along both sides at once and keeps a running sum: one up for an edge seen, one down for a
// gap. The length is where that sum was highest, so a trailing gap isn't counted.
Extension Follow(const cv::Mat &picture, const std::array<Side, 2> &sides)
{
    constexpr double gapCost = 1, longestGap = 40, leastSeen = 0.6;
    const cv::Rect inside(beside, beside, picture.cols - 2 * beside, picture.rows - 2 * beside);
    struct Count
    {
        int all = 0, seen = 0;
    };
    std::array<Count, 2> counts, best;
    Extension extension;
    double sum = 0, most = 0;
    int t = 1;
    // Gives up once the sum has fallen 40 below its peak: after 20 steps if both sides are
    // missing, while one seen and one missing cancel out.
    for (; sum > most - longestGap; t++) {
        bool isOutside = true;
        for (size_t i = 0; i < 2; i++) {
            const cv::Point2f at = sides[i].At(static_cast<float>(t));
            if (!inside.contains(at))
                continue;
            isOutside = false;
            const bool isEdge = IsEdge(picture, at, sides[i].outwards);
            sum += isEdge ? 1 : -gapCost;
            counts[i].all++;
            counts[i].seen += isEdge;
        }
        if (isOutside) {
            // True if the edges lasted until at most 11 steps before both sides were out. With t =
            // 50, a length of 39 is enough and 38 isn't.
            extension.leavesPicture = extension.length > t - 12;
            break;
        }
        if (sum > most) {
            most = sum;
            extension.length = t;
            best = counts;
        }
    }
    // Each side must hold by itself. Over 20 steps, 20 and 11 edges seen make a sum of 22, yet the
    // second side falls short of 12 and nothing is returned. One that was out of the picture all
    // along has no counts and doesn't object.
    for (const Count &count : best)
        if (count.seen < leastSeen * count.all)
            return {};
    return extension;
}

double ClearPart(const cv::Mat &picture, cv::Point2f from, cv::Point2f to)
{
    constexpr float step = 3;
    const auto length = static_cast<float>(cv::norm(to - from));
    const cv::Point2f way = (to - from) / length;
    int clear = 0, all = 0;
    for (float t = 0; t < length; t += step, all++)
        clear += IsEdge(picture, from + way * t, {way.y, -way.x});
    return static_cast<double>(clear) / std::max(all, 1);
}

// Whether there is an edge from side to side at about that distance.
bool FindEnd(const cv::Mat &picture, const std::array<Side, 2> &sides, int distance,
             std::array<float, 2> &ends)
{
    constexpr int reach = 12;
    constexpr double leastClear = 0.75;
    double clearest = leastClear;
    // Tries nine distances on each side, up to 12 pixels before and after the given one, so the
    // end may be aslant. ends is written only when a pair beats the limit, and otherwise keeps
    // what the caller put in.
    for (int i = distance - reach; i <= distance + reach; i += 3)
        for (int j = distance - reach; j <= distance + reach; j += 3) {
            const auto a = static_cast<float>(i), b = static_cast<float>(j);
            const double clear = ClearPart(picture, sides[0].At(a), sides[1].At(b));
            if (clear > clearest) {
                clearest = clear;
                ends = {a, b};
            }
        }
    return clearest > leastClear;
}

bool IsDesk(const cv::Mat &picture, const Sheet &sheet, const std::vector<cv::Point> &gained)
{
    cv::Mat nearSheet = cv::Mat::zeros(picture.size(), CV_8U), region = nearSheet.clone();
    FillContour(nearSheet, {sheet.corners.begin(), sheet.corners.end()}, 255);
    FillContour(region, gained, 255);
    // Widens the sheet by four pixels all around, so that the blurred colours right at its old
    // side don't count as part of what is gained.
    cv::dilate(nearSheet, nearSheet, cv::Mat::ones(9, 9, CV_8U));
    region &= ~nearSheet;
    return IsColouredAsDesk(picture, nearSheet, region);
}

void ExtendSide(const cv::Mat &picture, Sheet &sheet, size_t side)
{
    cv::Point2f &a = sheet.corners[side], &b = sheet.corners[(side + 1) % 4];
    const std::array<Side, 2> sides{Side(sheet.corners[(side + 3) % 4], a, b),
                                    Side(sheet.corners[(side + 2) % 4], b, a)};
    const Extension extension = Follow(picture, sides);
    if (extension.length < shortest)
        return;
    const auto beyond = static_cast<float>(extension.length + beyondPicture);
    std::array<float, 2> ends{beyond, beyond};
    // Sides that leave the picture have no end to look for and keep the distances set above: a
    // length of 60 puts both corners 100 pixels out.
    if (!extension.leavesPicture && !FindEnd(picture, sides, extension.length, ends))
        return;
    const cv::Point2f newA = sides[0].At(ends[0]), newB = sides[1].At(ends[1]);
    if (IsDesk(picture, sheet, {a, b, newB, newA}))
        return;
    a = newA;
    b = newB;
}

// The colours along a side of the sheet, each the mean of all that lies that far in or out.
std::vector<cv::Vec3f> ColoursAlong(const cv::Mat &picture, const Sheet &sheet, size_t side,
                                    int reach)
{
    const cv::Point2f from = sheet.corners[side], to = sheet.corners[(side + 1) % 4];
    const cv::Point2f outwards = Side(from, to, sheet.corners[(side + 2) % 4]).outwards;
    constexpr int samples = 64;
    std::vector<cv::Vec3f> colours;
    for (int distance = -reach; distance <= reach; distance++) {
        cv::Vec3f sum;
        for (int i = 1; i <= samples; i++) {
            // Dividing by 65 keeps the 64 samples off the corners, where the neighbouring sides
            // would mix in. Places outside the picture take the colour at its border.
            const cv::Point at = from + (to - from) * (static_cast<float>(i) / (samples + 1)) +
                                 outwards * static_cast<float>(distance);
            sum += picture.at<cv::Vec3b>(std::clamp(at.y, 0, picture.rows - 1),
                                         std::clamp(at.x, 0, picture.cols - 1));
        }
        colours.push_back(sum / samples);
    }
    return colours;
}

// What lies between the paper and the desk on one side of a sheet.
struct Border
{
    int outside = 0; // from the sheet's side to the desk
    int width = 0;
};

// Expects an odd number of colours from the inside out, with the sheet's side in the middle. Walks
// inwards from the desk to the first colour unlike it, then on to the first one like the paper. Of
// 41 colours with 15 like the desk and the next 6 unlike the paper, outside is 20 - 15 = 5 and
// width is 6. A negative outside means that the desk reaches in past the side.
Border FindBorder(const std::vector<cv::Vec3f> &colours)
{
    constexpr double sameDesk = 12, samePaper = 18; // gray levels
    constexpr int farOut = 5;
    const int reach = static_cast<int>(colours.size() / 2);
    const cv::Vec3f desk =
        std::accumulate(colours.end() - farOut, colours.end(), cv::Vec3f()) / farOut;
    std::vector<cv::Vec3f> inside(colours.begin(), colours.begin() + reach);
    const auto middle = inside.begin() + reach / 2;
    // The median by green stands for the paper, so that print which covers less than half of the
    // inner strip doesn't shift it.
    std::nth_element(inside.begin(), middle, inside.end(),
                     [](const cv::Vec3f &a, const cv::Vec3f &b) { return a[1] < b[1]; });

    auto outer = colours.rbegin();
    while (outer != colours.rend() && cv::norm(*outer - desk, cv::NORM_INF) < sameDesk)
        outer++;
    auto inner = outer;
    while (inner != colours.rend() && cv::norm(*inner - *middle, cv::NORM_INF) >= samePaper)
        inner++;
    return {reach - static_cast<int>(outer - colours.rbegin()), static_cast<int>(inner - outer)};
}

// A frame printed along the edges of a sheet may stand out from the paper more than from the desk.
// It is equally wide on all sides; a shadow isn't.
void ExtendOverFrame(const cv::Mat &picture, Sheet &sheet)
{
    constexpr double widest = 0.1; // of the sheet
    constexpr int narrowest = 4, slack = 3;
    // A copy, so that every corner is moved along the sides as they were and not along ones
    // already shifted.
    const std::array<cv::Point2f, 4> corners = sheet.corners;
    const int reach = cvRound(
        widest * std::min(cv::norm(corners[0] - corners[1]), cv::norm(corners[1] - corners[2])));
    if (reach < 2 * narrowest)
        return;
    std::array<Border, 4> borders;
    for (size_t side = 0; side < 4; side++)
        borders[side] = FindBorder(ColoursAlong(picture, sheet, side, reach));
    const auto [least, most] =
        std::minmax_element(borders.begin(), borders.end(),
                            [](const Border &a, const Border &b) { return a.width < b.width; });
    // Widths of 6, 7, 8 and 9 pass as a frame; 6 and 10 together don't. A side where no border was
    // found has width 0 and stops the whole step.
    if (least->width < narrowest || most->width > least->width + slack)
        return;
    for (size_t i = 0; i < 4; i++) {
        const size_t before = (i + 3) % 4, after = (i + 1) % 4;
        // Going on along one side pushes the corner out over the other, hence the crossed indices:
        // side i is prolonged by what the side before it lacks, and the reverse. Only way is used
        // here, so the third point may be empty.
        sheet.corners[i] +=
            Side(corners[after], corners[i], {}).way * static_cast<float>(borders[before].outside) +
            Side(corners[before], corners[i], {}).way * static_cast<float>(borders[i].outside);
    }
}

} // namespace

void ExtendBeyondPrint(const cv::Mat &picture, Sheet &sheet)
{
    ExtendOverFrame(picture, sheet);
    for (size_t side = 0; side < 4; side++)
        ExtendSide(picture, sheet, side);
}
