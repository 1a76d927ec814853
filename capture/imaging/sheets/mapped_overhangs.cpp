#include "capture/imaging/sheets/mapped_overhangs.h"

#include "capture/imaging/basics/picture_tools.h"
#include "capture/imaging/basics/steps.h"
#include "capture/imaging/sheets/held_down.h"

#include <opencv2/imgproc.hpp>

#include <algorithm>

namespace
{

cv::Mat Square(double side)
{
    const int odd = 2 * cvRound(side / 2) + 1;
    return cv::Mat::ones(odd, odd, CV_8U);
}

// The map knows papers only roughly: they end where the picture has edges nearby.
cv::Mat GrowToEdges(const cv::Mat &picture, const cv::Mat &sheet, const cv::Mat &papers,
                    const cv::Mat &desk)
{
    constexpr int deskLabel = 1, sheetLabel = 2, paperLabel = 3;
    cv::Mat marks = cv::Mat::zeros(picture.size(), CV_32S);
    marks.setTo(deskLabel, desk);
    marks.setTo(paperLabel, papers);
    marks.setTo(sheetLabel, sheet);
    cv::watershed(picture, marks);
    const cv::Mat grown = marks == paperLabel;
    ShowStep("papers that the map knows", grown);
    return grown;
}

bool Touches(const std::vector<cv::Point> &outline, const cv::Mat &mask)
{
    return std::any_of(outline.begin(), outline.end(),
                       [&mask](cv::Point point) { return mask.at<uchar>(point) > 0; });
}

// The sheet, and all that lies between it and papers that are known already.
cv::Mat KnownPart(cv::Size picture, const Sheet &sheet)
{
    std::vector<cv::Point> corners(sheet.corners.begin(), sheet.corners.end()), outline;
    corners.insert(corners.end(), sheet.overhangs.begin(), sheet.overhangs.end());
    cv::convexHull(corners, outline);
    cv::Mat known = cv::Mat::zeros(picture, CV_8U);
    FillContour(known, outline, 255);
    return known;
}

// A paper and a streak in the desk's grain together may have passed for an arm.
cv::Mat WithoutPapers(const cv::Mat &arms, const cv::Mat &picture, const cv::Mat &surePapers,
                      double cell)
{
    if (cv::countNonZero(arms & surePapers) == 0)
        return arms;
    cv::Mat papers;
    cv::dilate(arms & surePapers & ~pagecam::FindSkin(picture), papers, Square(3 * cell));
    return arms & ~papers;
}

} // namespace

std::vector<cv::Point2f> FindMappedOverhangs(const cv::Mat &picture, const Sheet &sheet,
                                             const cv::Mat &arms, const PageMap &map)
{
    constexpr double certain = 0.6, leastCertain = 0.5, surelyDesk = 0.1, surelyPaper = 0.85;
    const double cell = map.CellSize();
    const double smallest = 0.7 * cell * cell;
    const cv::Mat known = KnownPart(picture.size(), sheet);
    cv::Mat nearSheet;
    cv::dilate(known, nearSheet, Square(1.4 * cell));
    const cv::Mat overEdge = map.OverEdge(picture.size());
    // Of some papers the map only tells the end, and takes the rest for the sheet.
    cv::Mat either = map.AnyPaper(picture.size());
    either.setTo(0, WithoutPapers(arms, picture, overEdge > surelyPaper, cell));
    cv::Mat beyond = (either > certain) & ~nearSheet;
    if (cv::countNonZero(beyond) < smallest)
        return {};
    // Hands can look like papers.
    either.setTo(0, pagecam::FindHands(picture, map.Likeliness(picture.size())));
    beyond &= either > certain;

    std::vector<cv::Point2f> overhangs;
    for (const std::vector<cv::Point> &outline :
         OuterContours(GrowToEdges(picture, known, beyond, either < surelyDesk))) {
        if (cv::contourArea(outline) < smallest || !Touches(outline, nearSheet))
            continue;
        cv::Mat region = cv::Mat::zeros(picture.size(), CV_8U);
        FillContour(region, outline, 255);
        if (ReachesBorder(outline, picture.size()) && cv::mean(overEdge, region)[0] < surelyPaper)
            continue; // as arms do
        if (cv::countNonZero((overEdge > leastCertain) & region) > 0)
            overhangs.insert(overhangs.end(), outline.begin(), outline.end());
    }
    return overhangs;
}
