#include "capture/imaging/marker_ink.h"

#include "capture/imaging/picture_tools.h"
#include "capture/imaging/steps.h"

#include <opencv2/imgproc.hpp>

#include <algorithm>

namespace
{

constexpr int kStep = 4; // every so many pixels are looked at

struct Samples
{
    cv::Mat brightest, ink, paper;
};

// Highlighters take one or two colours from the light, and leave the brightest channel as it is on
// paper.
Samples TakeSamples(const cv::Mat &picture)
{
    constexpr double colourful = 0.85;
    constexpr int darkestPaper = 160;
    cv::Mat brightest = BrightestChannel(picture), pale;
    brightest.convertTo(pale, CV_8U, colourful);
    const cv::Mat isBright = brightest > darkestPaper, isColourful = DarkestChannel(picture) < pale;
    return {brightest, isBright & isColourful, isBright & ~isColourful};
}

double Share(const cv::Mat &part, const cv::Mat &area)
{
    return cv::countNonZero(part & area) / std::max<double>(cv::countNonZero(area), 1);
}

// Large letters and drawings in bright colours have no writing on them, and pictures no paper
// around.
bool IsMarker(const cv::Mat &area, const Samples &samples, const cv::Rect &box)
{
    constexpr double written = 0.005, onPaper = 0.5, coloured = 0.5;
    constexpr int darkStroke = 128;
    cv::Mat around;
    cv::dilate(area, around, cv::Mat::ones(7, 7, CV_8U));
    return Share(samples.ink(box), area) > coloured &&
           Share(samples.brightest(box) < darkStroke, area) > written &&
           Share(samples.paper(box), around & ~area) > onPaper;
}

cv::Mat FindMarkers(const Samples &samples)
{
    constexpr int thinnest = 5; // samples; stamps and pens draw thinner lines
    cv::Mat covered, marked = cv::Mat::zeros(samples.ink.size(), CV_8U);
    if (cv::countNonZero(samples.ink) < thinnest * thinnest)
        return marked;
    cv::morphologyEx(~samples.paper, covered, cv::MORPH_OPEN,
                     cv::Mat::ones(thinnest, thinnest, CV_8U));
    for (const std::vector<cv::Point> &outline : OuterContours(covered)) {
        const cv::Rect around = cv::boundingRect(outline) + cv::Size(6, 6) - cv::Point(3, 3);
        const cv::Rect box = around & cv::Rect({}, covered.size());
        cv::Mat area = cv::Mat::zeros(box.size(), CV_8U);
        cv::drawContours(area, std::vector<std::vector<cv::Point>>{outline}, 0, 255, cv::FILLED,
                         cv::LINE_8, cv::noArray(), 0, -box.tl());
        if (IsMarker(area, samples, box))
            marked(box) |= area;
    }
    return marked;
}

// How bright the marked ground is near every sample. What isn't marked is 255.
cv::Mat GroundOf(const cv::Mat &gray, const cv::Mat &marked, const cv::Mat &ink)
{
    constexpr int around = 15;
    cv::Mat sum, weight, ground;
    cv::bitwise_and(gray, ink, sum);
    cv::blur(sum, sum, {around, around});
    cv::blur(ink, weight, {around, around});
    cv::divide(sum, weight, ground, 255);
    ground.setTo(255, ~marked | (ground == 0));
    return ground;
}

} // namespace

cv::Mat WithoutMarker(const cv::Mat &gray, const cv::Mat &picture)
{
    if (picture.channels() != 3 || std::min(picture.cols, picture.rows) < kStep)
        return gray;
    const cv::Size size = picture.size() / kStep;
    cv::Mat small, smallGray, ground;
    cv::resize(picture, small, size, 0, 0, cv::INTER_NEAREST);
    const Samples samples = TakeSamples(small);
    cv::Mat marked = FindMarkers(samples);
    cv::dilate(marked, marked, cv::Mat::ones(5, 5, CV_8U)); // its soft edge
    const cv::Rect box = cv::boundingRect(marked);
    if (box.empty())
        return gray;
    cv::resize(gray, smallGray, size, 0, 0, cv::INTER_NEAREST);
    cv::Mat result = gray.clone(), marks = result(cv::Rect(box.tl() * kStep, box.size() * kStep));
    cv::resize(GroundOf(smallGray, marked, samples.ink)(box), ground, marks.size(), 0, 0,
               cv::INTER_NEAREST);
    ShowStep("marked ground", ground);
    cv::divide(marks, ground, marks, 255);
    return result;
}
