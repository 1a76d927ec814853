#include "capture/imaging/books/uneven_paper.h"

#include "capture/imaging/basics/picture_tools.h"
#include "capture/imaging/basics/quantile.h"
#include "capture/imaging/books/bare_paper.h"
#include "capture/imaging/books/book_bands.h"
#include "capture/imaging/light/printed_pictures.h"

#include <opencv2/imgproc.hpp>

#include <algorithm>
#include <vector>

namespace pagecam
{

namespace
{

std::vector<float> ValuesOf(const cv::Mat1f &light, const cv::Mat &where)
{
    std::vector<float> values;
    for (int y = 0; y < light.rows; y++)
        for (int x = 0; x < light.cols; x++)
            if (where.at<uchar>(y, x))
                values.push_back(light(y, x));
    return values;
}

// Pictures that go up to the page's upper or lower edge from side to side.
cv::Mat FindBands(const cv::Mat &page, cv::Size size)
{
    const cv::Rect rest = WithoutBands(page);
    cv::Mat bands(size, CV_8U, cv::Scalar(255));
    bands.rowRange(rest.y * size.height / page.rows, rest.br().y * size.height / page.rows)
        .setTo(0);
    return bands;
}

// Empty where a photograph may look the same: its tint varies, or its light does by more than a
// shadow takes in a lit room, and nothing is written on it.
cv::Mat FindPaper(const cv::Mat &page, const cv::Mat &blank, const cv::Mat &colours)
{
    constexpr float sameTint = 0.06f, deepestShadow = 0.45f, deepestOnWriting = 0.9f;
    constexpr double leastShare = 0.3, leastOfRim = 0.85, leastWritten = 0.004;
    cv::Mat paper = FindBarePaper(colours) & ~FindBands(page, colours.size());
    cv::Mat1f channels[3];
    cv::split(colours, channels);
    const cv::Mat1f tint = channels[2] - channels[0];
    if (cv::countNonZero(paper) > 0)
        paper &= cv::abs(tint - Median(ValuesOf(tint, paper))) < sameTint;
    const cv::Mat rim = RimOf(paper.size());
    if (cv::countNonZero(paper) < leastShare * static_cast<double>(paper.total()) &&
        cv::countNonZero(paper & rim) < leastOfRim * cv::countNonZero(rim))
        return {};
    const std::vector<float> lights = ValuesOf(BrightestOf(colours), paper);
    const float depth = Quantile(lights, 0.95) - Quantile(lights, 0.05);
    const bool isWritten = ShareOfWriting(page, blank, paper) >= leastWritten;
    return depth < (isWritten ? deepestOnWriting : deepestShadow) ? paper : cv::Mat();
}

// Fields that are left white on tinted pages are brighter than the paper, and nothing else is.
// Their light tells as much. Gives them the paper's colours.
void AddWhiteFields(cv::Mat &paper, cv::Mat &colours)
{
    constexpr double smallest = 0.02, sameLight = 0.01;
    const cv::Mat off = colours - SpreadOverPrint(colours, paper);
    ForEachPart(FindEven(colours) & ~paper, [&](const cv::Mat &part, cv::Rect box, int area) {
        if (area < smallest * static_cast<double>(paper.total()))
            return;
        const cv::Scalar lighter = cv::mean(off(box), part);
        if (std::min({lighter[0], lighter[1], lighter[2]}) < -sameLight)
            return;
        cv::Mat field = colours(box);
        cv::subtract(field, lighter, field, part);
        paper(box).setTo(255, part);
    });
}

// The gains are in 256ths.
void Brighten(cv::Mat &page, const cv::Mat1w &gains)
{
    constexpr int one = 256;
    for (int y = 0; y < page.rows; y++) {
        uchar *row = page.ptr(y);
        const ushort *own = gains[y];
        for (int x = 0; x < page.cols; x++)
            for (int channel = 0; channel < 3; channel++, row++)
                *row = static_cast<uchar>(std::min((*row * own[x] + one / 2) / one, 255));
    }
}

} // namespace

void EvenOutPaper(cv::Mat &page)
{
    constexpr double darkest = -0.4, brightest = 0.6;
    const cv::Mat blank = WithoutWriting(page);
    cv::Mat colours = Logarithms(blank), paper = FindPaper(page, blank, colours);
    if (paper.empty())
        return;
    cv::Mat1f light = BrightestOf(colours);
    const float usual = Median(ValuesOf(light, paper));
    AddWhiteFields(paper, colours);
    light = BrightestOf(SpreadOverPrint(colours, paper)); // what is printed lies in the same light
    cv::Mat1f gain = cv::max(cv::min(usual - light, brightest), darkest);
    cv::exp(gain, gain);
    cv::Mat1w gains;
    gain.convertTo(gains, CV_16U, 256);
    cv::resize(gains, gains, page.size());
    Brighten(page, gains);
}

} // namespace pagecam
