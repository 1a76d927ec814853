#include "capture/imaging/sheets/written_share.h"

#include "capture/imaging/basics/picture_tools.h"
#include "capture/imaging/basics/steps.h"

#include <opencv2/imgproc.hpp>

#include <algorithm>
#include <cmath>

namespace
{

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

double WrittenCells(const cv::Mat &gray)
{
    constexpr int cell = 16, inkDepth = 30, writtenCell = 20; // in the latter, an eighth is ink
    if (gray.cols < cell || gray.rows < cell)
        return 0;
    cv::Mat cells;
    cv::resize(DepthOfLetters(gray) > inkDepth, cells, gray.size() / cell, 0, 0, cv::INTER_AREA);
    const cv::Mat written = cells > writtenCell;
    ShowStep("writing", written);
    return cv::countNonZero(written) / static_cast<double>(written.total());
}

// In small letters or in large ones.
double WrittenPart(const cv::Mat &gray)
{
    constexpr double largePrint = 1.4; // it leaves more room between its letters
    cv::Mat half;
    cv::resize(gray, half, (gray.size() + cv::Size(1, 1)) / 2, 0, 0, cv::INTER_AREA);
    return std::max(WrittenCells(gray), largePrint * WrittenCells(half));
}

} // namespace

double WrittenShare(const cv::Mat &photograph)
{
    constexpr float scale = 0.2f;
    constexpr double darkPaper = 110;
    cv::Mat small = ToGray(Shrink(photograph, scale));
    if (cv::mean(small)[0] < darkPaper) {
        cv::resize(ToGray(photograph), small, small.size(), 0, 0, cv::INTER_AREA);
        small = ~small;
    }
    return WrittenPart(small);
}
