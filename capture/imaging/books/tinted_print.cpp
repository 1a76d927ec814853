#include "capture/imaging/books/tinted_print.h"

#include "capture/imaging/basics/picture_tools.h"
#include "capture/imaging/basics/quantile.h"

#include <opencv2/imgproc.hpp>

#include <cmath>
#include <vector>

namespace pagecam
{

namespace
{

constexpr float tinted = 0.04f, sameTint = 0.6f * tinted; // as shares of the light
constexpr int white = 245;

cv::Mat Logarithms(const cv::Mat &picture)
{
    cv::Mat result;
    picture.convertTo(result, CV_32F, 1, 2);
    cv::log(result, result);
    return result;
}

// What a tint differs by from the paper's. A window may tint paper little by little from side to
// side; its margins tell where to begin.
cv::Mat1f OffPaper(const cv::Mat1f &tint, const cv::Mat &isWhite)
{
    constexpr int apart = 6, margin = 3 * apart;
    constexpr int fewest = 50;
    const cv::Rect inner(margin, margin, tint.cols - 2 * margin, tint.rows - 2 * margin);
    std::vector<cv::Point> places;
    std::vector<float> margins;
    for (int y = apart; y < tint.rows - apart; y += apart)
        for (int x = apart; x < tint.cols - apart; x += apart)
            if (isWhite.at<uchar>(y, x)) {
                places.emplace_back(x, y);
                if (!inner.contains(places.back()))
                    margins.push_back(tint(y, x));
            }
    cv::Matx31f plane(margins.empty() ? 0 : Median(margins), 0, 0);
    const auto termsAt = [&](int x, int y) {
        return cv::Matx13f(1, static_cast<float>(x) / static_cast<float>(tint.cols),
                           static_cast<float>(y) / static_cast<float>(tint.rows));
    };
    for (const float alike : {0.04f, 0.03f, 0.03f}) {
        cv::Mat1f terms, values;
        for (const cv::Point &place : places) {
            const cv::Matx13f here = termsAt(place.x, place.y);
            if (std::abs(tint(place) - (here * plane)(0)) < alike) {
                terms.push_back(cv::Mat1f(here));
                values.push_back(tint(place));
            }
        }
        if (terms.rows >= fewest)
            cv::solve(terms, values, plane, cv::DECOMP_SVD);
    }
    cv::Mat1f off(tint.size());
    for (int y = 0; y < tint.rows; y++)
        for (int x = 0; x < tint.cols; x++)
            off(y, x) = tint(y, x) - (termsAt(x, y) * plane)(0);
    return off;
}

// How much more each place is tinted than the paper.
cv::Mat1f TintOnPaper(const cv::Mat &colours, const cv::Mat &isWhite)
{
    cv::Mat1f channels[3];
    cv::split(colours, channels);
    const cv::Mat1f blue = OffPaper(channels[0] - channels[1], isWhite),
                    red = OffPaper(channels[2] - channels[1], isWhite);
    return cv::max(cv::max(blue, red), 0) - cv::min(cv::min(blue, red), 0);
}

// The paper's, also where something is printed on it: from as near by as there is enough of it.
cv::Mat SpreadOverPrint(const cv::Mat &colours, const cv::Mat &paper)
{
    constexpr double enough = 0.08;
    const int everywhere = 2 * std::max(paper.rows, paper.cols) + 1;
    cv::Mat light = cv::Mat::zeros(colours.size(), CV_32FC3), known, missing = ~paper;
    colours.copyTo(light, paper);
    paper.convertTo(known, CV_32F, 1 / 255.0);
    const cv::Mat onPaper = light.clone();
    for (const int reach : {9, 25, 65, 161, 401, everywhere}) {
        cv::Mat sum, weight, weights;
        cv::blur(onPaper, sum, {reach, reach}, {-1, -1}, cv::BORDER_CONSTANT);
        cv::blur(known, weight, {reach, reach}, {-1, -1}, cv::BORDER_CONSTANT);
        const cv::Mat isNear = missing & (weight > (reach < everywhere ? enough : 0));
        cv::merge(std::vector<cv::Mat>(3, weight), weights);
        cv::divide(sum, weights, sum);
        sum.copyTo(light, isNear);
        missing &= ~isNear;
    }
    cv::blur(light, light, {9, 9});
    return light;
}

// Calls back with the mask of each connected part and the box around it.
template <typename Look>
void ForEachPart(const cv::Mat &mask, const Look &look)
{
    cv::Mat parts, boxes, centres;
    const int count = cv::connectedComponentsWithStats(mask, parts, boxes, centres, 4);
    for (int part = 1; part < count; part++) {
        const int *stats = boxes.ptr<int>(part);
        const cv::Rect box(stats[cv::CC_STAT_LEFT], stats[cv::CC_STAT_TOP],
                           stats[cv::CC_STAT_WIDTH], stats[cv::CC_STAT_HEIGHT]);
        look(parts(box) == part, box, stats[cv::CC_STAT_AREA]);
    }
}

// Whole fields and pictures of which a good part was lost.
cv::Mat FindSpoiled(const cv::Mat &print, const cv::Mat &lost)
{
    constexpr double ofPage = 0.001, ofPart = 0.05;
    cv::Mat spoiled = cv::Mat::zeros(print.size(), CV_8U);
    const double least = ofPage * static_cast<double>(print.total());
    ForEachPart(print, [&](const cv::Mat &part, cv::Rect box, int area) {
        if (cv::countNonZero(part & lost(box)) >= std::max(least, ofPart * area))
            spoiled(box).setTo(255, part);
    });
    return spoiled;
}

// The page's own ground, without what looks like it inside pictures.
cv::Mat LargestPart(const cv::Mat &mask)
{
    cv::Mat largest = cv::Mat::zeros(mask.size(), CV_8U);
    int most = 0;
    ForEachPart(mask, [&](const cv::Mat &part, cv::Rect box, int area) {
        if (area <= most)
            return;
        most = area;
        largest.setTo(0);
        largest(box).setTo(255, part);
    });
    return largest;
}

// How much lighter each place is than the paper there, by its colours.
struct OnPaper
{
    OnPaper(const cv::Mat &colours, const cv::Mat &light)
    {
        cv::Mat1f channels[3];
        cv::split(colours - light, channels);
        blue = channels[0];
        green = channels[1];
        red = channels[2];
        most = cv::max(cv::max(blue, green), red);
        least = cv::min(cv::min(blue, green), red);
    }

    cv::Mat1f blue, green, red, most, least;
};

// Hands come in over the page's edge, and have lights as pale as print.
cv::Mat FindHands(const OnPaper &print)
{
    constexpr float darker = 0.04f, redder = 0.05f;
    constexpr int lights = 15, rim = 7;
    cv::Mat skin = (print.red - print.green > redder) & (print.green > print.blue) &
                   (print.blue < -darker),
            hands;
    cv::morphologyEx(skin, skin, cv::MORPH_OPEN, cv::Mat::ones(3, 3, CV_8U));
    cv::morphologyEx(skin, skin, cv::MORPH_CLOSE, cv::Mat::ones(lights, lights, CV_8U));
    hands = cv::Mat::zeros(skin.size(), CV_8U);
    for (const std::vector<cv::Point> &outline : OuterContours(skin))
        if (ReachesBorder(outline, skin.size()))
            FillContour(hands, outline, 255);
    cv::dilate(hands, hands, cv::Mat::ones(rim, rim, CV_8U));
    return hands;
}

// Shadows are darker than they are tinted. White print on cream paper isn't darker at all.
cv::Mat FindPaleColours(const OnPaper &print, const cv::Mat1f &tint)
{
    constexpr double mostDark = 0.16, leastDark = 0.02, tintOfShadow = 0.4;
    return (tint > tinted) & (tint > -tintOfShadow * print.most) & (print.most > -mostDark) &
           (print.least < -leastDark) & ~FindHands(print);
}

// Pale print of which the clean-up took the colour, and patches of the page's own ground that kept
// theirs.
cv::Mat FindSpoiledPlaces(const OnPaper &print, const cv::Mat1f &tint, const cv::Mat &after)
{
    constexpr double nearlyGone = 0.4, nearPaper = 0.05, patchy = 0.02;
    constexpr int printed = 235;
    const auto opened = [](cv::Mat mask, int size) {
        cv::morphologyEx(mask, mask, cv::MORPH_OPEN, cv::Mat::ones(size, size, CV_8U));
        return mask;
    };
    const cv::Mat darkest = DarkestChannel(after), pale = FindPaleColours(print, tint);
    cv::Mat kept; // of the tint, by the clean-up
    cv::subtract(BrightestChannel(after), darkest, kept);
    kept.convertTo(kept, CV_32F, 1 / 255.0);
    const cv::Mat lost = opened(pale & (kept < nearlyGone * tint), 5),
                  ground = LargestPart((tint < sameTint) & (print.least > -nearPaper));
    return FindSpoiled(opened(pale | (darkest < printed), 3), lost) |
           opened(ground & (kept > patchy), 5);
}

// As if the paper were white.
cv::Mat OnWhite(const cv::Mat &page, const cv::Mat &light)
{
    constexpr double quiteWhite = 255 / 0.98;
    cv::Mat gain, result;
    cv::exp(-light, gain);
    cv::resize(gain, gain, page.size(), 0, 0, cv::INTER_LINEAR);
    page.convertTo(result, CV_32F, 1, 2);
    cv::multiply(result, gain, result, quiteWhite);
    result.convertTo(result, CV_8U);
    return result;
}

} // namespace

void RestoreTintedPrint(const cv::Mat &page, cv::Mat &cleaned, const cv::Mat &before,
                        const cv::Mat &after)
{
    constexpr double leastPaper = 0.1;
    if (page.channels() != 3)
        return;
    const cv::Mat colours = Logarithms(before), isWhite = DarkestChannel(after) >= white;
    const cv::Mat1f tint = TintOnPaper(colours, isWhite);
    const cv::Mat paper = isWhite & (tint < sameTint);
    if (cv::countNonZero(paper) < leastPaper * static_cast<double>(paper.total()))
        return;
    const cv::Mat light = SpreadOverPrint(colours, paper);
    cv::Mat spoiled = FindSpoiledPlaces({colours, light}, tint, after);
    if (cv::countNonZero(spoiled) == 0)
        return;
    cv::dilate(spoiled, spoiled, cv::Mat::ones(3, 3, CV_8U));
    cv::resize(spoiled, spoiled, page.size(), 0, 0, cv::INTER_LINEAR);
    OnWhite(page, light).copyTo(cleaned, spoiled >= 128);
}

} // namespace pagecam
