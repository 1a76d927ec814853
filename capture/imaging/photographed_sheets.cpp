#include "capture/imaging/photographed_sheets.h"

#include "capture/imaging/geometry.h"
#include "capture/imaging/picture_tools.h"
#include "capture/imaging/sheet_search.h"
#include "capture/imaging/steps.h"

#include <opencv2/imgproc.hpp>

#include <algorithm>
#include <cmath>

namespace
{

// Of the longer side: in smaller pictures the sides of cards are too short to be told from grain,
// in larger ones the search only takes longer.
constexpr float fewestPixels = 520, mostPixels = 660;

// Shrunk pixels that desk and sheet share along an edge.
constexpr float softRim = 0.4f;

// By more than a corner that the frame just misses.
bool RunsOut(const Sheet &sheet, cv::Size frame)
{
    constexpr float room = 15; // shrunk pixels
    const cv::Rect2f near(-room, -room, static_cast<float>(frame.width) + 2 * room,
                          static_cast<float>(frame.height) + 2 * room);
    return std::any_of(sheet.corners.begin(), sheet.corners.end(),
                       [&near](const cv::Point2f &corner) { return !near.contains(corner); });
}

std::vector<cv::Point2f> WithinFrame(const std::vector<cv::Point2f> &outline, cv::Size frame)
{
    const auto right = static_cast<float>(frame.width), bottom = static_cast<float>(frame.height);
    std::vector<cv::Point2f> inside;
    cv::intersectConvexConvex(
        outline, std::vector<cv::Point2f>{{0, 0}, {right, 0}, {right, bottom}, {0, bottom}},
        inside);
    return inside;
}

// What is dark on brighter paper and short in every direction: letters are, a desk's grain, veins
// and lines aren't.
cv::Mat DepthOfLetters(const cv::Mat &gray)
{
    constexpr int directions = 16, reach = 4;
    cv::Mat paper, depth, letters;
    cv::blur(gray, paper, {15, 15}); // most of which is no ink
    cv::subtract(paper, gray, letters);
    for (int i = 0; i < directions; i++) {
        const double angle = i * CV_PI / directions;
        const cv::Point centre(reach, reach);
        const cv::Point end(cvRound(reach * std::cos(angle)), cvRound(reach * std::sin(angle)));
        cv::Mat stroke = cv::Mat::zeros(2 * reach + 1, 2 * reach + 1, CV_8U);
        cv::line(stroke, centre - end, centre + end, 1);
        cv::morphologyEx(gray, depth, cv::MORPH_BLACKHAT, stroke);
        cv::min(letters, depth, letters);
    }
    return letters;
}

// How much of a picture is written on, where the mask says that it counts.
double WrittenShare(const cv::Mat &gray, const cv::Mat &mask)
{
    constexpr int cell = 16, inkDepth = 30, writtenCell = 20; // in the latter, an eighth is ink
    if (gray.cols < cell || gray.rows < cell)
        return 0;
    cv::Mat cells, counts;
    cv::resize(DepthOfLetters(gray) > inkDepth, cells, gray.size() / cell, 0, 0, cv::INTER_AREA);
    cv::resize(mask, counts, cells.size(), 0, 0, cv::INTER_AREA);
    const cv::Mat written = (cells > writtenCell) & (counts > 250);
    ShowStep("writing beside the page", written);
    return cv::countNonZero(written) / static_cast<double>(written.total());
}

} // namespace

std::vector<SheetGroup> FindSheetGroups(const cv::Mat &photograph, float scale, const PageMap &map)
{
    const auto longerSide = static_cast<float>(std::max(photograph.cols, photograph.rows));
    scale = std::clamp(scale, fewestPixels / longerSide, mostPixels / longerSide);
    const cv::Mat small = Shrink(photograph, scale);
    std::vector<SheetGroup> groups;
    for (const Sheet &sheet : FindSheets(small, map.Scaled(scale))) {
        SheetGroup group{{sheet.corners.begin(), sheet.corners.end()}, sheet.overhangs.empty()};
        if (RunsOut(sheet, small.size())) {
            group.corners = WithinFrame(group.corners, small.size());
            group.isWhole = false;
        }
        group.corners.insert(group.corners.end(), sheet.overhangs.begin(), sheet.overhangs.end());
        if (!group.corners.empty())
            groups.push_back(std::move(group));
    }
    for (SheetGroup &group : groups) {
        const cv::Scalar centre = cv::mean(group.corners);
        for (cv::Point2f &corner : group.corners) {
            corner.x += corner.x < centre[0] ? softRim : -softRim;
            corner.y += corner.y < centre[1] ? softRim : -softRim;
            corner = EnlargePoint(corner, scale);
        }
    }
    return groups;
}

double WritingAround(const cv::Mat &photograph, const std::vector<cv::RotatedRect> &outlines)
{
    constexpr double scale = 0.2;
    constexpr double largePrint = 1.4; // it leaves more room between its letters
    constexpr double darkPaper = 110, smallThing = 0.2;

    cv::Mat small = ToGray(Shrink(photograph, scale));
    cv::Mat around(small.size(), CV_8U, cv::Scalar(255));
    for (const cv::RotatedRect &outline : outlines) {
        cv::RotatedRect shrunk(outline.center * scale, outline.size * static_cast<float>(scale),
                               outline.angle);
        cv::fillConvexPoly(around, GetRotatedRectCorners(shrunk), 0);
    }
    if (cv::mean(small, around)[0] < darkPaper) {
        // Pages with pale writing are rare, dark desks aren't: only what is small can be print.
        if (cv::countNonZero(around) < (1 - smallThing) * static_cast<double>(around.total()))
            return 0;
        cv::resize(ToGray(photograph), small, small.size(), 0, 0, cv::INTER_AREA);
        small = ~small;
    }
    const double share = WrittenShare(small, around);
    cv::resize(small, small, small.size() / 2, 0, 0, cv::INTER_AREA);
    return std::max(share, largePrint * WrittenShare(small, around));
}
