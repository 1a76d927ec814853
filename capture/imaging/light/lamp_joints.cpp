#include "capture/imaging/light/lamp_joints.h"

#include "capture/imaging/basics/steps.h"
#include "capture/imaging/light/light_under_print.h"
#include "capture/imaging/light/page_regions.h"

#include <opencv2/imgproc.hpp>

#include <algorithm>
#include <vector>

void AddJointsAndFeet(const cv::Mat &isThinShadow, const PageCells &page, const cv::Mat &sheet,
                      cv::Mat &left)
{
    constexpr double alike = 0.07, largest = 0.04, beside = 0.7; // of the light, the page, the rim
    constexpr size_t fewest = 10;
    constexpr int rim = 2; // cells
    cv::Mat between, paper, share, isAlike, labels;
    cv::morphologyEx(page.unclosed, between, cv::MORPH_CLOSE, cv::Mat::ones(3, 3, CV_8U));
    paper = SpreadOverGaps(page.brightness, sheet & ~Widened(isThinShadow, rim));
    cv::divide(between, paper, share, 1, CV_32F);
    double darkest;
    cv::minMaxLoc(left, &darkest);
    cv::inRange(share, darkest - alike, darkest + alike, isAlike);
    isAlike &= page.isPaperColour & ~isThinShadow;
    std::vector<Region> parts(static_cast<size_t>(cv::connectedComponents(isAlike, labels)));
    for (int y = 0; y < labels.rows; y++)
        for (int x = 0; x < labels.cols; x++)
            if (labels.at<int>(y, x) > 0)
                parts[static_cast<size_t>(labels.at<int>(y, x))].emplace_back(x, y);
    const cv::Mat isNear = Widened(isThinShadow, rim);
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
        return cv::countNonZero(around & sheet) >= beside * cv::countNonZero(around) &&
               !EndsAtBox(part, FindRim(page, part, sheet, sharpRim).cells);
    };
    cv::Mat found = cv::Mat::zeros(sheet.size(), CV_8U);
    for (const Region &part : parts)
        if (hangsOn(part) && liesOnPaper(part))
            AddRegion(part, found);
    ShowStep("joints and feet", found);
    cv::min(left, cv::max(share, darkest), share);
    share.copyTo(left, Widened(found, rim));
}
