#include "capture/imaging/sheets/laid_on_mat.h"

#include "capture/imaging/basics/geometry.h"
#include "capture/imaging/basics/side_steps.h"

#include <opencv2/imgproc.hpp>

#include <algorithm>
#include <array>
#include <cmath>
#include <optional>
#include <vector>

namespace
{

using Corners = std::array<cv::Point2f, 4>;

constexpr float rim = 4;         // pixels: sides that are nearer to each other are the same
constexpr double clearStep = 40; // gray levels

bool AreAlike(const std::optional<cv::Vec3f> &a, const std::optional<cv::Vec3f> &b)
{
    constexpr double mostApart = 25; // gray levels: the light is uneven
    return a && b && cv::norm(*a, *b, cv::NORM_INF) <= mostApart;
}

// How far within the outer outline the corner lies that is nearest to it; below 0 outside.
double LeastRoom(const Corners &inner, const Corners &outer)
{
    double least = HUGE_VAL;
    for (const cv::Point2f &corner : inner)
        least = std::min(least, cv::pointPolygonTest(outer, corner, true));
    return least;
}

double AreaWithin(cv::Size picture, const Corners &corners)
{
    return CommonArea({corners.begin(), corners.end()}, FrameOf(picture));
}

// The least of the angles between the sheet's sides and the mat's, as seen from straight above, in
// degrees; 0 when the sides are turned different ways.
double TurnOn(const Corners &mat, const Corners &sheet)
{
    const auto width = static_cast<float>(cv::norm(mat[1] - mat[0]) + cv::norm(mat[2] - mat[3])),
               height = static_cast<float>(cv::norm(mat[3] - mat[0]) + cv::norm(mat[2] - mat[1]));
    const Corners flat{{{0, 0}, {width, 0}, {width, height}, {0, height}}};
    std::vector<cv::Point2f> seen(sheet.begin(), sheet.end());
    cv::perspectiveTransform(seen, seen, cv::getPerspectiveTransform(mat.data(), flat.data()));
    double least = 90, most = -90;
    for (size_t i = 0; i < 4; i++) {
        const cv::Point2f way = seen[(i + 1) % 4] - seen[i];
        const double turn = std::remainder(std::atan2(way.y, way.x) * 180 / CV_PI, 90);
        least = std::min(least, turn);
        most = std::max(most, turn);
    }
    return least > 0 ? least : most < 0 ? -most : 0;
}

// Along a side, that far outside it.
std::optional<cv::Vec3f> ColourBeside(const cv::Mat &picture, const Corners &corners, size_t side,
                                      float offset)
{
    const cv::Point2f from = corners[side], to = corners[(side + 1) % 4];
    const cv::Point2f way = (to - from) / cv::norm(to - from);
    cv::Point2f outwards(way.y, -way.x);
    if (outwards.dot(corners[(side + 2) % 4] - to) > 0)
        outwards = -outwards;
    return ColourAlong(picture, from + outwards * offset, to + outwards * offset);
}

// The colour that lies along all four sides of a sheet, if there is one and that is much darker.
std::optional<cv::Vec3f> DarkGroundOf(const cv::Mat &picture, const Corners &sheet)
{
    const std::optional<cv::Vec3f> first = ColourBeside(picture, sheet, 0, rim);
    for (size_t side = 0; side < 4; side++) {
        const auto ground = ColourBeside(picture, sheet, side, rim),
                   paper = ColourBeside(picture, sheet, side, -rim);
        if (!AreAlike(ground, first) || !paper || cv::sum(*paper - *ground)[0] < 3 * clearStep)
            return {};
    }
    return first;
}

// The outline ran on from the sheet's own sides to the mat's rim. A band that is coloured like the
// desk would end without such a step, and beside a printed frame the desk would begin.
bool EndsAtRimOfMat(const cv::Mat &picture, const Corners &sheet, const Corners &outline)
{
    constexpr double leastClear = 0.85;
    constexpr float widestFrame = 14;
    const std::optional<cv::Vec3f> ground = DarkGroundOf(picture, sheet);
    int own = 0;
    for (size_t side = 0; ground && side < 4; side++) {
        const cv::Point2f from = outline[side], to = outline[(side + 1) % 4];
        const bool isOwn = cv::pointPolygonTest(sheet, (from + to) / 2, true) > -2 * rim;
        const SideStep step = StepAlong(picture, from, to);
        const bool isClear = step.height >= clearStep && step.clear >= leastClear;
        if (!AreAlike(ColourBeside(picture, outline, side, isOwn ? widestFrame : -rim), ground) ||
            (!isOwn && !isClear))
            return false;
        own += isOwn;
    }
    return own > 0 && own < 4;
}

} // namespace

bool LiesOnMat(const cv::Mat &picture, const PageMap &map, const Sheet &sheet, const Sheet &mat)
{
    constexpr double leastShare = 0.15, mostShare = 0.95; // of the mat
    constexpr double leastTurn = 0.5;                     // degrees
    constexpr double likelySheet = 0.65; // around a picture on a cover, the map tells 0.7 and more
    constexpr double mostOfMap = 0.65;
    const double room = LeastRoom(sheet.corners, mat.corners);
    if (room < -rim || map.Enclosed(sheet.corners) < mostOfMap)
        return false;
    const double inner = AreaWithin(picture.size(), sheet.corners);
    const double outer = AreaWithin(picture.size(), mat.corners);
    if (inner < leastShare * outer || inner > mostShare * outer)
        return false;
    if (room <= rim)
        return EndsAtRimOfMat(picture, sheet.corners, mat.corners);
    const double around = (map.Enclosed(mat.corners) - map.Enclosed(sheet.corners)) * map.Share() *
                          static_cast<double>(picture.total()) / (outer - inner);
    return TurnOn(mat.corners, sheet.corners) >= leastTurn && around < likelySheet;
}
