#include "capture/imaging/sheet_extent.h"

#include "capture/imaging/desk_colours.h"
#include "capture/imaging/picture_tools.h"

#include <opencv2/imgproc.hpp>

#include <algorithm>
#include <cmath>

namespace
{

// All lengths are pixels of the small picture.
constexpr double leastStep = 18; // gray levels, between a sheet and what lies beside it
constexpr int beside = 4;        // from an edge to the colours on either side
constexpr int shortest = 8;      // by which two sides run on
constexpr int beyondPicture = 40;

bool IsEdge(const cv::Mat &picture, cv::Point2f at, cv::Point2f outwards)
{
    const cv::Rect frame({}, picture.size());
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
    Side(cv::Point2f from, cv::Point2f to, cv::Point2f other)
        : end(to), way((to - from) / cv::norm(to - from)), outwards(way.y, -way.x)
    {
        if (outwards.dot(other - to) > 0)
            outwards = -outwards;
    }

    cv::Point2f At(float beyond) const { return end + way * beyond; }

    cv::Point2f end, way, outwards;
};

// How far two sides run on together beyond their ends.
struct Extension
{
    int length = 0;
    bool leavesPicture = false;
};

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
            extension.leavesPicture = extension.length > t - 12;
            break;
        }
        if (sum > most) {
            most = sum;
            extension.length = t;
            best = counts;
        }
    }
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
    if (!extension.leavesPicture && !FindEnd(picture, sides, extension.length, ends))
        return;
    const cv::Point2f newA = sides[0].At(ends[0]), newB = sides[1].At(ends[1]);
    if (IsDesk(picture, sheet, {a, b, newB, newA}))
        return;
    a = newA;
    b = newB;
}

} // namespace

void ExtendBeyondPrint(const cv::Mat &picture, Sheet &sheet)
{
    for (size_t side = 0; side < 4; side++)
        ExtendSide(picture, sheet, side);
}
