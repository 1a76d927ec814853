#include "capture/imaging/light/lamp_joints.h"

#include "capture/imaging/basics/steps.h"
#include "capture/imaging/light/light_under_print.h"
#include "capture/imaging/light/page_regions.h"

#include <opencv2/imgproc.hpp>

#include <algorithm>
#include <vector>

namespace
{

constexpr int rim = 2; // cells

// The share of the light that is left in each cell, also where it lies between letters.
cv::Mat ShareOfLight(const cv::Mat &isShadow, const PageCells &page, const cv::Mat &sheet)
{
    cv::Mat between, share;
    cv::morphologyEx(page.unclosed, between, cv::MORPH_CLOSE, cv::Mat::ones(3, 3, CV_8U));
    const cv::Mat paper = SpreadOverGaps(page.brightness, sheet & ~Widened(isShadow, rim));
    cv::divide(between, paper, share, 1, CV_32F);
    return share;
}

// What hangs together with a shadow, and lies on paper like it.
std::vector<Region> FindParts(const cv::Mat &isAlike, const cv::Mat &isShadow, const cv::Mat &sheet)
{
    constexpr double largest = 0.04, beside = 0.7; // of the page, the rim
    constexpr size_t fewest = 10;
    cv::Mat labels;
    std::vector<Region> parts(
        static_cast<size_t>(cv::connectedComponents(isAlike & ~isShadow, labels)));
    for (int y = 0; y < labels.rows; y++)
        for (int x = 0; x < labels.cols; x++)
            if (labels.at<int>(y, x) > 0)
                parts[static_cast<size_t>(labels.at<int>(y, x))].emplace_back(x, y);
    const cv::Mat isNear = Widened(isShadow, rim);
    const auto hangsOn = [&](const Region &part) {
        return part.size() >= fewest &&
               static_cast<double>(part.size()) <= largest * static_cast<double>(sheet.total()) &&
               std::any_of(part.begin(), part.end(),
                           [&isNear](cv::Point cell) { return isNear.at<uchar>(cell) != 0; });
    };
    const auto liesOnPaper = [&](const Region &part) {
        cv::Mat own = cv::Mat::zeros(sheet.size(), CV_8U);
        AddRegion(part, own);
        const cv::Mat around = Widened(own, 2 * rim) & ~Widened(own, rim) & ~isNear;
        return cv::countNonZero(around & sheet) >= beside * cv::countNonZero(around);
    };
    parts.erase(
        std::remove_if(parts.begin(), parts.end(),
                       [&](const Region &part) { return !hangsOn(part) || !liesOnPaper(part); }),
        parts.end());
    return parts;
}

} // namespace

void AddJointsAndFeet(const cv::Mat &isThinShadow, const PageCells &page, const cv::Mat &sheet,
                      cv::Mat &left)
{
    constexpr double alike = 0.07; // of the light
    cv::Mat share = ShareOfLight(isThinShadow, page, sheet), isAlike;
    double darkest;
    cv::minMaxLoc(left, &darkest);
    cv::inRange(share, darkest - alike, darkest + alike, isAlike);
    cv::Mat found = cv::Mat::zeros(sheet.size(), CV_8U);
    for (const Region &part : FindParts(isAlike & page.isPaperColour, isThinShadow, sheet))
        if (!EndsAtBox(part, FindRim(page, part, sheet, sharpRim).cells))
            AddRegion(part, found);
    ShowStep("joints and feet", found);
    cv::min(left, cv::max(share, darkest), share);
    share.copyTo(left, Widened(found, rim));
}

cv::Mat FindFingers(const PageCells &page, const cv::Mat &sheet)
{
    constexpr int widestHand = 61, longest = 60; // cells: rows of tables are longer
    constexpr size_t fewestCells = 60;
    constexpr double inShadow = 0.9, darker = 0.07, paler = 0.15; // of the light
    cv::Mat lit, isAlike, found = cv::Mat::zeros(sheet.size(), CV_8U);
    cv::morphologyEx(page.brightness, lit, cv::MORPH_CLOSE,
                     cv::Mat::ones(widestHand, widestHand, CV_8U));
    const cv::Mat inAnyShadow = (page.brightness < inShadow * lit) & sheet;
    const cv::Mat share = ShareOfLight(inAnyShadow, page, sheet);
    for (const Region &hand : FindRegions(page, inAnyShadow, fewestCells)) {
        if (EndsAtBox(hand, FindRim(page, hand, sheet, sharpRim).cells))
            continue;
        cv::Mat isHand = cv::Mat::zeros(sheet.size(), CV_8U);
        AddRegion(hand, isHand);
        const double ofHand = cv::mean(share, isHand)[0];
        cv::inRange(share, ofHand - darker, std::min(ofHand + paler, inShadow), isAlike);
        isAlike &= page.isPaperColour & sheet;
        for (const Region &finger : FindParts(isAlike, inAnyShadow, sheet))
            if (cv::boundingRect(finger).width <= longest &&
                cv::boundingRect(finger).height <= longest)
                AddRegion(finger, found);
    }
    ShowStep("fingers", found);
    if (cv::countNonZero(found) == 0)
        return {};
    cv::Mat left(sheet.size(), CV_32F, cv::Scalar(1));
    cv::Mat(cv::min(share, 1)).copyTo(left, Widened(found, rim) & ~inAnyShadow);
    return left;
}
