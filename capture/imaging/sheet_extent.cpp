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
constexpr double gapCost = 2;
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

// A side of a sheet, which may run on beyond one of its ends.
struct Side
{
    Side(cv::Point2f from, cv::Point2f to, cv::Point2f other)
        : end(to), way((to - from) / cv::norm(to - from)), outwards(way.y, -way.x)
    {
        if (outwards.dot(other - to) > 0)
            outwards = -outwards;
    }

    void Follow(const cv::Mat &picture)
    {
        isOutside = !cv::Rect({}, picture.size()).contains(end);
        const cv::Rect inside(beside, beside, picture.cols - 2 * beside, picture.rows - 2 * beside);
        double sum = 0, most = 0;
        for (int t = 1; sum > most - 20; t++) {
            const cv::Point2f at = end + way * t;
            if (!inside.contains(at)) {
                leavesPicture = length > t - 6;
                return;
            }
            sum += IsEdge(picture, at, outwards) ? 1 : -gapCost;
            if (sum > most) {
                most = sum;
                length = t;
            }
        }
    }

    cv::Point2f At(float beyond) const { return end + way * beyond; }

    cv::Point2f end, way, outwards;
    int length = 0; // of what runs on
    bool leavesPicture = false;
    bool isOutside = false; // the picture: nothing can be followed
};

bool IsClearEdge(const cv::Mat &picture, cv::Point2f from, cv::Point2f to)
{
    constexpr double leastClear = 0.75;
    const cv::Point2f way = (to - from) / cv::norm(to - from);
    const int length = static_cast<int>(cv::norm(to - from));
    int clear = 0;
    for (int t = 0; t < length; t++)
        clear += IsEdge(picture, from + way * t, {way.y, -way.x});
    return clear >= leastClear * length;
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

bool ExtendSide(const cv::Mat &picture, Sheet &sheet, size_t side)
{
    cv::Point2f &a = sheet.corners[side], &b = sheet.corners[(side + 1) % 4];
    Side atA(sheet.corners[(side + 3) % 4], a, b), atB(sheet.corners[(side + 2) % 4], b, a);
    atA.Follow(picture);
    atB.Follow(picture);
    // Where the picture ends before one of the sides, the other one tells.
    if (atA.isOutside && atB.isOutside)
        return false;
    if (atA.isOutside) {
        atA.length = atB.length;
        atA.leavesPicture = atB.leavesPicture;
    } else if (atB.isOutside) {
        atB.length = atA.length;
        atB.leavesPicture = atA.leavesPicture;
    }
    if (std::max(atA.length, atB.length) < shortest || atA.leavesPicture != atB.leavesPicture)
        return false;
    float beyondA = atA.length, beyondB = atB.length;
    if (atA.leavesPicture) {
        beyondA += beyondPicture;
        beyondB += beyondPicture;
    } else if (std::min(atA.length, atB.length) < shortest ||
               !IsClearEdge(picture, atA.At(beyondA), atB.At(beyondB)))
        return false;
    if (IsDesk(picture, sheet, {a, b, atB.At(beyondB), atA.At(beyondA)}))
        return false;
    a = atA.At(beyondA);
    b = atB.At(beyondB);
    return true;
}

} // namespace

void ExtendBeyondPrint(const cv::Mat &picture, Sheet &sheet)
{
    for (size_t side = 0; side < 4; side++)
        ExtendSide(picture, sheet, side);
}
