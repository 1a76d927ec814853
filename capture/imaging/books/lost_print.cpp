#include "capture/imaging/books/lost_print.h"

#include "capture/imaging/basics/picture_tools.h"
#include "capture/imaging/books/bare_paper.h"

#include <opencv2/imgproc.hpp>

#include <algorithm>
#include <vector>

namespace pagecam
{

namespace
{

cv::Mat Opened(cv::Mat mask, int size)
{
    cv::morphologyEx(mask, mask, cv::MORPH_OPEN, cv::Mat::ones(size, size, CV_8U));
    return mask;
}

// What became white for good reason: a shadow or the desk comes in over the page's edge. Those are
// dark or hardly tinted, or show as a thin strip.
cv::Mat FindShadowsAndDesk(const cv::Mat &whitened, const cv::Mat &lighter)
{
    constexpr double mostDark = 0.16, leastPrinted = 0.5;
    constexpr int margin = 4, widestStrip = 24;
    const cv::Rect inside(margin, margin, lighter.cols - 2 * margin, lighter.rows - 2 * margin);
    const cv::Mat pale = FindTinted(lighter) & (BrightestOf(lighter) > -mostDark);
    cv::Mat found = cv::Mat::zeros(lighter.size(), CV_8U);
    ForEachPart(whitened, [&](const cv::Mat &part, cv::Rect box, int area) {
        if ((box & inside) != box && (std::min(box.width, box.height) <= widestStrip ||
                                      cv::countNonZero(part & pale(box)) < leastPrinted * area))
            found(box).setTo(255, part);
    });
    return found;
}

// Whole fields and pictures of which something was lost.
cv::Mat FindPartsWith(const cv::Mat &lost, const cv::Mat &printed)
{
    constexpr double ofPage = 0.001;
    cv::Mat found = cv::Mat::zeros(lost.size(), CV_8U);
    ForEachPart(printed, [&](const cv::Mat &part, cv::Rect box, int) {
        if (cv::countNonZero(part & lost(box)) >= ofPage * static_cast<double>(lost.total()))
            found(box).setTo(255, part);
    });
    return found;
}

// The colour that the clean-up gave to most of the paper.
cv::Scalar PaperColour(const cv::Mat &after, const cv::Mat &paper)
{
    constexpr double white = 240;
    cv::Scalar colour;
    cv::exp(UsualColours(Logarithms(after), paper), colour);
    return std::min({colour[0], colour[1], colour[2]}) < white ? colour : cv::Scalar::all(255);
}

// Darker or more tinted than the paper, which it may hardly be in places.
cv::Mat FindPrinted(const cv::Mat &lighter, const cv::Mat &paper)
{
    constexpr double darker = 0.055;
    constexpr int gaps = 9;
    cv::Mat printed = (FindTinted(lighter) | (BrightestOf(-lighter) > darker)) & ~paper;
    cv::morphologyEx(printed, printed, cv::MORPH_CLOSE, cv::Mat::ones(gaps, gaps, CV_8U));
    return printed & ~paper;
}

// What came out brighter than it would be on even paper, and paper that came out darker.
cv::Mat FindSpoiled(const cv::Mat &lighter, const cv::Mat &paper, const cv::Mat &brighter,
                    const cv::Mat &darker)
{
    constexpr int noticeable = 7, stain = 15;
    constexpr double mostStained = 0.1;
    const cv::Mat stained = Opened(paper & (darker > stain), 3);
    cv::Mat printed = FindPrinted(lighter, paper);
    cv::Mat lost = Opened(printed & (brighter > noticeable), 5);
    const cv::Mat foreign = FindShadowsAndDesk(lost, lighter);
    printed = Opened(printed & ~foreign, 3);
    // Print has the colours that it has beside white paper or beside the other: not some of both.
    if (cv::countNonZero(stained) > mostStained * cv::countNonZero(paper))
        return ~foreign; // in patches it would look worse
    return stained | FindPartsWith(lost & ~foreign, printed);
}

bool IsEnough(const cv::Mat &paper)
{
    constexpr double least = 0.03;
    return cv::countNonZero(paper) >= least * static_cast<double>(paper.total());
}

// Nothing but a sheet of paper is brighter than the paper for the most part: that is the folder
// which the sheet lies in.
bool LiesAroundSheet(const cv::Mat &lighter)
{
    constexpr double clearly = 0.05, most = 0.6;
    const cv::Mat brighter = -BrightestOf(-lighter) > clearly; // in all channels
    return cv::countNonZero(brighter) >= most * static_cast<double>(brighter.total());
}

// The logarithm of what makes all paper white, or as coloured as it is meant to be.
cv::Mat GainFor(const cv::Scalar &white, const cv::Mat &light)
{
    constexpr double quiteWhite = 1.02;
    cv::Scalar full;
    cv::log(white * quiteWhite, full);
    return full - light;
}

cv::Mat Brightened(const cv::Mat &page, const cv::Mat &gain)
{
    cv::Mat gains, result;
    cv::exp(gain, gains);
    cv::resize(gains, gains, page.size(), 0, 0, cv::INTER_LINEAR);
    page.convertTo(result, CV_32F);
    cv::multiply(result, gains, result);
    result.convertTo(result, CV_8U);
    return result;
}

} // namespace

void RestoreLostPrint(const cv::Mat &page, cv::Mat &cleaned, const cv::Mat &before,
                      const cv::Mat &after, bool isWhitePaper)
{
    if (page.channels() != 3)
        return;
    const cv::Mat colours = Logarithms(before), paper = FindBarePaper(colours);
    if (!IsEnough(paper))
        return;
    const cv::Scalar white = isWhitePaper ? cv::Scalar::all(255) : PaperColour(after, paper);
    const cv::Mat light = SpreadOverPrint(colours, paper), gain = GainFor(white, light);
    if (LiesAroundSheet(colours - light))
        return;
    cv::Mat brighter, darker;
    cv::subtract(after, Brightened(before, gain), brighter);
    cv::subtract(white, after, darker);
    cv::Mat spoiled =
        FindSpoiled(colours - light, paper, BrightestChannel(brighter), BrightestChannel(darker));
    if (cv::countNonZero(spoiled) == 0)
        return;
    cv::dilate(spoiled, spoiled, cv::Mat::ones(3, 3, CV_8U));
    cv::resize(spoiled, spoiled, page.size(), 0, 0, cv::INTER_LINEAR);
    Brightened(page, gain).copyTo(cleaned, spoiled >= 128);
}

cv::Mat OnWhitePaper(const cv::Mat &page, const cv::Mat &before)
{
    if (page.channels() != 3)
        return {};
    const cv::Mat colours = Logarithms(before), paper = FindBarePaper(colours);
    if (!IsEnough(paper))
        return {};
    return Brightened(page, GainFor(cv::Scalar::all(255), SpreadOverPrint(colours, paper)));
}

} // namespace pagecam
