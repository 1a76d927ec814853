#include "capture/imaging/laid_on_mat.h"

#include <opencv2/imgproc.hpp>

#include <algorithm>
#include <array>
#include <cmath>
#include <vector>

namespace
{

using Corners = std::array<cv::Point2f, 4>;

bool LiesWithin(const Corners &sheet, const Corners &mat)
{
    constexpr double rim = 4; // pixels
    return std::all_of(sheet.begin(), sheet.end(), [&mat](const cv::Point2f &corner) {
        return cv::pointPolygonTest(mat, corner, true) > rim;
    });
}

double AreaWithin(cv::Size picture, const Corners &corners)
{
    const auto right = static_cast<float>(picture.width),
               bottom = static_cast<float>(picture.height);
    std::vector<cv::Point2f> shared;
    return cv::intersectConvexConvex(
        corners, Corners{{{0, 0}, {right, 0}, {right, bottom}, {0, bottom}}}, shared);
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

} // namespace

bool LiesOnMat(const Sheet &sheet, const Sheet &mat, cv::Size picture, const PageMap &map)
{
    constexpr double leastShare = 0.15, mostShare = 0.92; // of the mat
    constexpr double leastTurn = 0.5;                     // degrees
    constexpr double likelySheet = 0.65; // around a picture on a cover, the map tells 0.7 and more
    const double inner = AreaWithin(picture, sheet.corners);
    const double outer = AreaWithin(picture, mat.corners);
    if (inner < leastShare * outer || inner > mostShare * outer ||
        !LiesWithin(sheet.corners, mat.corners) || TurnOn(mat.corners, sheet.corners) < leastTurn)
        return false;
    const double around = (map.Enclosed(mat.corners) - map.Enclosed(sheet.corners)) * map.Share() *
                          picture.area() / (outer - inner);
    return around < likelySheet;
}
