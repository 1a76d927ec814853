#include "capture/imaging/books/bare_paper.h"

#include "capture/imaging/basics/picture_tools.h"
#include "capture/imaging/basics/quantile.h"
#include "capture/imaging/light/printed_pictures.h"

#include <algorithm>
#include <cmath>
#include <vector>

namespace pagecam
{

namespace
{

// The colours and how much is known of them, which their sum is weighed with. What isn't known at
// all gets the colours of its surroundings, from as near by as there are some.
cv::Mat FillGaps(const cv::Mat &known)
{
    constexpr double little = 0.01;
    cv::Mat around, weights, filled;
    if (std::min(known.rows, known.cols) > 2) {
        cv::pyrDown(known, around);
        cv::pyrUp(FillGaps(around), around, known.size());
    } else {
        const cv::Scalar sum = cv::sum(known);
        around = cv::Mat(known.size(), known.type(), sum / std::max(sum[3], 1e-9));
    }
    cv::addWeighted(known, 1, around, little, 0, filled);
    cv::extractChannel(filled, weights, 3);
    cv::merge(std::vector<cv::Mat>(4, weights), weights);
    return filled / weights;
}

// How much of a part's outline lies along something that changes suddenly.
double SharpShare(const cv::Mat &part, const cv::Mat &sudden)
{
    cv::Mat inner;
    cv::erode(part, inner, cv::Mat::ones(3, 3, CV_8U), {-1, -1}, 1, cv::BORDER_CONSTANT, 0);
    const cv::Mat outline = part & ~inner;
    return static_cast<double>(cv::countNonZero(outline & sudden)) / cv::countNonZero(outline);
}

// A shadow comes in over the page's edge or fades out everywhere. What darkens little by little
// inside lit paper but ends sharply is a sky.
void DropSkies(cv::Mat &paper, const cv::Mat &darker, const cv::Mat &rim, const cv::Mat &even)
{
    constexpr double leastAtRim = 0.2; // of the side of a square as large
    constexpr double leastSharp = 0.3;
    cv::Mat sudden;
    cv::dilate(~even, sudden, cv::Mat::ones(5, 5, CV_8U));
    for (const double least : {0.6, 0.45, 0.3, 0.2, 0.12}) {
        cv::Mat dark = paper & (darker > least);
        cv::morphologyEx(dark, dark, cv::MORPH_CLOSE, cv::Mat::ones(5, 5, CV_8U));
        ForEachPart(dark, [&](const cv::Mat &part, cv::Rect box, int area) {
            if (cv::countNonZero(part & rim(box)) < leastAtRim * std::sqrt(area) &&
                SharpShare(part, sudden(box)) >= leastSharp)
                paper(box).setTo(0, part);
        });
    }
}

// What is left is tinted at most little by little from side to side, as a window does it: the rim
// of its largest part tells.
void DropTinted(cv::Mat &paper, const cv::Mat &colours, const cv::Mat &rim)
{
    cv::Mat largest = cv::Mat::zeros(paper.size(), CV_8U);
    int most = 0;
    ForEachPart(paper, [&](const cv::Mat &part, cv::Rect box, int) {
        const cv::Mat onRim = part & rim(box);
        const int length = cv::countNonZero(onRim);
        if (length <= most)
            return;
        most = length;
        largest.setTo(0);
        onRim.copyTo(largest(box));
    });
    if (most > 0)
        paper &= ~FindTinted(colours - SpreadOverPrint(colours, largest));
}

// What frames and tables enclose is paper if it looks like the paper around them.
void AddEnclosed(cv::Mat &paper, const cv::Mat &even, const cv::Mat &colours)
{
    constexpr double alike = 0.03;
    constexpr int smallest = 12;
    const cv::Mat off = colours - SpreadOverPrint(colours, paper);
    ForEachPart(even & ~paper, [&](const cv::Mat &part, cv::Rect box, int area) {
        if (area >= smallest && cv::norm(cv::mean(off(box), part), cv::NORM_INF) < alike)
            paper(box).setTo(255, part);
    });
}

// A photograph has four corners. What is as pale as paper between them, and goes over into the
// margin in places, belongs to it.
void DropPalePartsOfPictures(cv::Mat &paper)
{
    constexpr double leastArea = 0.05, leastFilled = 0.4; // of the page, of the box around it
    constexpr int corner = 8;
    ForEachPart(~paper, [&](const cv::Mat &part, cv::Rect box, int area) {
        if (area < leastArea * static_cast<double>(paper.total()) ||
            area < leastFilled * box.area())
            return;
        for (const int x : {0, box.width - corner})
            for (const int y : {0, box.height - corner})
                if (cv::countNonZero(part(cv::Rect(x, y, corner, corner))) == 0)
                    return;
        paper(box).setTo(0);
    });
}

// A pale photograph of sand or snow has gaps everywhere. So has most of a page in small print, but
// no lesser part of its paper.
bool IsMottled(const cv::Mat &part, cv::Size page)
{
    constexpr int gaps = 7;
    constexpr double leastWhole = 0.8, most = 0.25;
    if (cv::countNonZero(part) > most * page.area())
        return false;
    cv::Mat whole;
    cv::morphologyEx(part, whole, cv::MORPH_CLOSE, cv::Mat::ones(gaps, gaps, CV_8U));
    return cv::countNonZero(part) < leastWhole * cv::countNonZero(whole);
}

} // namespace

cv::Mat RimOf(cv::Size page)
{
    constexpr int inset = 4;
    cv::Mat rim = cv::Mat::zeros(page, CV_8U);
    cv::rectangle(rim, cv::Rect(inset, inset, page.width - 2 * inset, page.height - 2 * inset),
                  255);
    return rim;
}

cv::Mat FindEven(const cv::Mat &colours)
{
    constexpr float sudden = 0.03f;
    cv::Mat steps;
    cv::morphologyEx(colours, steps, cv::MORPH_GRADIENT, cv::Mat::ones(3, 3, CV_8U));
    return BrightestOf(steps) < sudden;
}

cv::Mat Logarithms(const cv::Mat &withoutWriting)
{
    cv::Mat result;
    withoutWriting.convertTo(result, CV_32F, 1, 2);
    cv::log(result, result);
    return result;
}

cv::Mat1f BrightestOf(const cv::Mat &colours)
{
    cv::Mat1f channels[3];
    cv::split(colours, channels);
    return cv::max(cv::max(channels[0], channels[1]), channels[2]);
}

cv::Scalar UsualColours(const cv::Mat &colours, const cv::Mat &where)
{
    constexpr double lit = 0.75; // of them aren't brighter
    cv::Scalar usual;
    for (int channel = 0; channel < 3; channel++) {
        std::vector<float> values;
        for (int y = 0; y < where.rows; y++)
            for (int x = 0; x < where.cols; x++)
                if (where.at<uchar>(y, x))
                    values.push_back(colours.at<cv::Vec3f>(y, x)[channel]);
        usual[channel] = Quantile(values, lit);
    }
    return usual;
}

cv::Mat FindTinted(const cv::Mat &lighter)
{
    constexpr double tinted = 0.04, ofShadow = 0.4;
    const cv::Mat most = BrightestOf(lighter), least = -BrightestOf(-lighter);
    return most - least > cv::max(tinted, -ofShadow * most);
}

cv::Mat FindBarePaper(const cv::Mat &colours)
{
    constexpr double leastOfRim = 0.03;
    const cv::Mat even = FindEven(colours), rim = RimOf(colours.size());
    cv::Mat paper = cv::Mat::zeros(colours.size(), CV_8U);
    ForEachPart(even, [&](const cv::Mat &part, cv::Rect box, int) {
        if (cv::countNonZero(part & rim(box)) >= leastOfRim * cv::countNonZero(rim) &&
            !IsMottled(part, colours.size()))
            paper(box).setTo(255, part);
    });
    if (cv::countNonZero(paper) == 0)
        return paper;
    DropSkies(paper, -BrightestOf(colours - UsualColours(colours, paper & rim)), rim, even);
    DropTinted(paper, colours, rim);
    if (cv::countNonZero(paper) > 0)
        AddEnclosed(paper, even, colours);
    DropPalePartsOfPictures(paper);
    return paper;
}

double ShareOfWriting(const cv::Mat &page, const cv::Mat &withoutWriting, const cv::Mat &paper)
{
    constexpr double darker = 0.8;
    const cv::Size fine = withoutWriting.size() * 2; // for pens
    cv::Mat written, ground, bare;
    cv::resize(page, written, fine, 0, 0, cv::INTER_AREA);
    cv::resize(withoutWriting, ground, fine);
    cv::resize(paper, bare, fine, 0, 0, cv::INTER_NEAREST);
    written = bare & (BrightestChannel(written) < darker * BrightestChannel(ground));
    return cv::countNonZero(written) / std::max<double>(cv::countNonZero(bare), 1);
}

bool IsWrittenPaper(const cv::Mat &page)
{
    constexpr double mostColour = 0.2, leastBare = 0.4, mostlyBare = 0.7;
    constexpr double someWriting = 0.004, muchWriting = 0.06;
    if (page.channels() != 3)
        return false;
    const cv::Mat blank = WithoutWriting(page), colours = Logarithms(blank),
                  paper = FindBarePaper(colours);
    const double bare = cv::countNonZero(paper) / static_cast<double>(paper.total());
    if (bare < leastBare)
        return false;
    const cv::Scalar usual = UsualColours(colours, paper);
    const auto [least, most] = std::minmax({usual[0], usual[1], usual[2]});
    return most - least < mostColour &&
           ShareOfWriting(page, blank, paper) >= (bare < mostlyBare ? muchWriting : someWriting);
}

cv::Mat SpreadOverPrint(const cv::Mat &colours, const cv::Mat &paper)
{
    constexpr int edge = 9; // letters and noise make the paper's edge uneven
    cv::Mat weights, known, spread, light;
    paper.convertTo(weights, CV_32F, 1 / 255.0);
    cv::merge(std::vector<cv::Mat>{colours, weights}, known);
    known.setTo(0, ~paper);
    spread = FillGaps(known);
    cv::mixChannels(spread, light = cv::Mat(spread.size(), CV_32FC3), {0, 0, 1, 1, 2, 2});
    cv::blur(light, light, {edge, edge});
    return light;
}

} // namespace pagecam
