#include "capture/imaging/books/desk_and_hands.h"

#include "capture/imaging/basics/picture_tools.h"
#include "capture/imaging/basics/quantile.h"

#include <opencv2/imgproc.hpp>

#include <algorithm>
#include <limits>
#include <vector>

namespace pagecam
{

namespace
{

using Contour = std::vector<cv::Point>;

constexpr int white = 245;

// Where the pages dip into the fold, the desk shows as a wedge that gets narrower further in.
bool IsWedgeAtFold(const Contour &dark, int spine, cv::Size spread)
{
    constexpr double mostFilled = 0.7; // of the box around it
    const cv::Rect box = cv::boundingRect(dark);
    const int reach = spread.width / 10;
    return spine > 0 && box.y == 0 && box.x > spine - reach && box.br().x < spine + reach &&
           box.height < spread.height / 15 && cv::contourArea(dark) < mostFilled * box.area();
}

cv::Mat WithoutLines(const cv::Mat &dark)
{
    constexpr int thickest = 7;
    cv::Mat thick;
    cv::morphologyEx(dark, thick, cv::MORPH_OPEN, cv::Mat::ones(1, thickest, CV_8U));
    return thick;
}

// How much of the desk may show: the outline of the pages is known to a few pixels. The pages below
// show as a strip along the side, or from one of its corners on.
int DepthOfDesk(const cv::Mat &dark, int usual)
{
    constexpr double nearlyAll = 0.7 * 255;
    constexpr int parts = 20;
    const cv::Mat strip = dark.row(usual) & ~dark.row(2 * usual);
    const int shortest = std::max(dark.cols / parts, 1);
    const bool isStrip = cv::mean(strip.colRange(0, shortest))[0] > nearlyAll ||
                         cv::mean(strip.colRange(strip.cols - shortest, strip.cols))[0] > nearlyAll;
    return isStrip ? 2 * usual : usual;
}

// Takes the desk along the upper edge out of what is dark. What goes on further in is print, with
// all that lies between. Where that is most of the edge, a white box on a map may come near it.
void ClearDeskAbove(cv::Mat &dark, int usualDepth, int spine)
{
    constexpr int edge = 3; // may have the colours of both
    constexpr double most = 0.7 * 255;
    const int depth = DepthOfDesk(dark, usualDepth), gap = dark.cols / 30;
    cv::Mat deeper = dark.rowRange(depth, dark.rows / 8 + 2 * depth),
            print = dark.row(depth).clone();
    for (const Contour &contour : OuterContours(WithoutLines(deeper)))
        if (IsWedgeAtFold(contour, spine, dark.size())) {
            FillContour(deeper, contour, 0);
            const cv::Rect box = cv::boundingRect(contour);
            print.colRange(box.x, box.br().x) = 0;
        }
    cv::Mat thick;
    cv::morphologyEx(WithoutLines(print), thick, cv::MORPH_CLOSE, cv::Mat::ones(1, gap, CV_8U));
    cv::Mat desk = ~(print | thick);
    if (cv::mean(~desk)[0] > most)
        return;
    for (int y = 0; y < depth; y++) {
        cv::Mat row = dark.row(y);
        if (y >= edge)
            desk &= row;
        row.setTo(0, desk);
    }
}

cv::Mat FindDesk(const cv::Mat &cleaned, int spine)
{
    constexpr int slivers = 120; // make up the spread's width
    const int depth = std::max(cleaned.cols / slivers, 1);
    const cv::Mat dark = DarkestChannel(cleaned) < white;
    cv::Mat print = dark.clone();
    if (std::min(dark.rows, dark.cols) < 8 * depth)
        return dark & ~print;
    for (int turn = 0; turn < 8; turn++) { // the corners go in the second round
        const int above[] = {spine, -1, print.cols - spine, -1};
        ClearDeskAbove(print, depth, spine > 0 ? above[turn % 4] : -1);
        cv::rotate(print, print, cv::ROTATE_90_CLOCKWISE);
    }
    return dark & ~print;
}

// The fold is a faint line down the page, or pieces of one, with paper on both sides.
cv::Mat FindFold(const cv::Mat &cleaned, int spine)
{
    constexpr int pale = 128;
    const int reach = cleaned.cols / 90, shortest = cleaned.rows / 60;
    const cv::Range near(std::max(spine - reach, 0), std::min(spine + reach, cleaned.cols));
    cv::Mat fold = cv::Mat::zeros(cleaned.size(), CV_8U);
    if (spine <= 0 || near.size() <= 2)
        return fold;
    const cv::Mat strip = DarkestChannel(cleaned.colRange(near));
    cv::Mat found = fold.colRange(near);
    for (const Contour &contour : OuterContours(strip < white)) {
        const cv::Rect box = cv::boundingRect(contour);
        if (box.x > 0 && box.br().x < strip.cols && box.height > std::max(shortest, 2 * box.width))
            FillContour(found, contour, 255);
    }
    return fold & (DarkestChannel(cleaned) > pale);
}

// A printed mark or picture has corners, a finger has none. One may hold a picture: only corners
// away from the page's edges tell.
bool HasCorners(const Contour &outline, cv::Size page)
{
    constexpr double inset = 0.08;
    constexpr int near = 4;
    const cv::Rect box = cv::boundingRect(outline);
    const int off = cvRound(inset * std::min(box.width, box.height));
    const bool isFree[] = {box.x > near, box.y > near, box.br().x < page.width - near,
                           box.br().y < page.height - near};
    const int sides[] = {box.x + off, box.y + off, box.br().x - 1 - off, box.br().y - 1 - off};
    bool hasAll = true;
    for (const int x : {0, 2})
        for (const int y : {1, 3})
            hasAll &= !(isFree[x] && isFree[y]) ||
                      cv::pointPolygonTest(outline, cv::Point2f(sides[x], sides[y]), false) >= 0;
    return hasAll;
}

// A photograph of sand or brick, which a finger may touch, has more detail than skin.
bool IsSmooth(const cv::Mat &picture, const cv::Mat &inside)
{
    constexpr int rim = 7;
    constexpr double mostDetail = 30; // gray levels
    cv::Mat inner, detail;
    cv::erode(inside, inner, cv::Mat::ones(rim, rim, CV_8U));
    cv::Laplacian(ToGray(picture), detail, CV_32F);
    cv::Scalar mean, deviation;
    cv::meanStdDev(detail, mean, deviation, inner);
    return deviation[0] < mostDetail;
}

// By how much a shape gets wider, at most, on its way in from the page's edge. The widths begin
// there.
double Widening(const cv::Mat1f &widths)
{
    constexpr int edge = 4; // the desk may show there
    float narrowest = std::numeric_limits<float>::max();
    double most = 1;
    for (int i = edge; i < static_cast<int>(widths.total()); i++) {
        narrowest = std::min(narrowest, std::max(widths(i), 1.0f));
        most = std::max<double>(most, widths(i) / narrowest);
    }
    return most;
}

// Fingers get narrower towards their ends, from one edge of the page at least. What gets wider is a
// picture that one touches.
bool GetsNarrower(const cv::Mat &inside, const cv::Rect &box)
{
    constexpr int near = 4;
    constexpr double hardlyWider = 1.5;
    cv::Mat1f across, down, fromRight, fromBelow;
    cv::reduce(inside(box), across, 1, cv::REDUCE_SUM, CV_32F);
    cv::reduce(inside(box), down, 0, cv::REDUCE_SUM, CV_32F);
    down = down.t();
    cv::flip(across, fromBelow, 0);
    cv::flip(down, fromRight, 0);
    return (box.y < near && Widening(across) < hardlyWider) ||
           (box.x < near && Widening(down) < hardlyWider) ||
           (box.br().y > inside.rows - near && Widening(fromBelow) < hardlyWider) ||
           (box.br().x > inside.cols - near && Widening(fromRight) < hardlyWider);
}

// A hand has one skin. A coloured drawing that it touches has parts that are much yellower.
bool IsOfOneColour(const cv::Mat &picture, const cv::Mat &inside)
{
    constexpr double yellower = 0.75, most = 0.1;
    std::vector<float> blueToGreen;
    for (int y = 0; y < inside.rows; y++)
        for (int x = 0; x < inside.cols; x++)
            if (inside.at<uchar>(y, x)) {
                const cv::Vec3f colour = picture.at<cv::Vec3b>(y, x);
                blueToGreen.push_back((colour[0] + 2) / (colour[1] + 2));
            }
    return Quantile(blueToGreen, most) > yellower * Median(blueToGreen);
}

// Fingers come in over an edge, lie on paper and mostly have the colours of skin.
bool IsHand(const Contour &outline, const cv::Mat &picture, const cv::Mat &skin,
            const cv::Mat &tinted, const cv::Mat &paper)
{
    constexpr int shade = 9, around = 25;
    constexpr double leastSkin = 0.6, leastPaper = 0.45;
    const cv::Rect box = cv::boundingRect(outline);
    if (!ReachesBorder(outline, skin.size()) || std::max(box.width, box.height) > skin.cols / 4 ||
        HasCorners(outline, skin.size()))
        return false;
    cv::Mat inside = cv::Mat::zeros(skin.size(), CV_8U), near, rim;
    FillContour(inside, outline, 255);
    cv::dilate(inside, near, cv::Mat::ones(shade, shade, CV_8U));
    cv::dilate(inside, rim, cv::Mat::ones(around, around, CV_8U));
    return cv::mean(skin, inside)[0] > leastSkin * 255 &&
           cv::mean(paper, rim & ~near & ~tinted)[0] > leastPaper * 255 &&
           GetsNarrower(inside, box) && IsOfOneColour(picture, inside) && IsSmooth(picture, inside);
}

// Black is no colour of skin: at a hand's edge it's a letter.
cv::Mat LettersBeside(const cv::Mat &cleaned, const cv::Mat &hands)
{
    constexpr int edge = 13;
    constexpr double mostColour = 0.2;
    cv::Mat inner;
    cv::erode(hands, inner, cv::Mat::ones(edge, edge, CV_8U));
    cv::resize(inner, inner, cleaned.size(), 0, 0, cv::INTER_NEAREST);
    const cv::Mat light = BrightestChannel(cleaned);
    return ~inner & (light < 128) & (DarkestChannel(cleaned) > (1 - mostColour) * light);
}

cv::Mat FindHands(const cv::Mat &cleaned)
{
    constexpr int width = 800, digit = 5, thinnest = 9, pale = 220, bare = 235;
    cv::Mat hands = cv::Mat::zeros(cleaned.size(), CV_8U);
    if (cleaned.channels() != 3)
        return hands;
    cv::Mat small, channels[3];
    cv::resize(cleaned, small, {width, std::max(1, cleaned.rows * width / cleaned.cols)}, 0, 0,
               cv::INTER_AREA);
    cv::split(small, channels);
    const auto &[blue, green, red] = channels;
    const cv::Mat skin = (blue < green) & (green < 0.94 * red) & (blue < 0.85 * red);
    cv::Mat tinted = (blue < pale) & (blue < 0.95 * red); // with the hand's edges in the shade
    // A white page number leaves a mark whole.
    cv::morphologyEx(tinted, tinted, cv::MORPH_CLOSE, cv::Mat::ones(digit, digit, CV_8U));
    cv::morphologyEx(tinted, tinted, cv::MORPH_OPEN, cv::Mat::ones(thinnest, thinnest, CV_8U));
    const cv::Mat paper = DarkestChannel(small) >= bare;
    cv::Mat found = cv::Mat::zeros(skin.size(), CV_8U);
    for (const Contour &outline : OuterContours(tinted))
        if (IsHand(outline, small, skin, tinted, paper))
            FillContour(found, outline, 255);
    cv::dilate(found, found, cv::Mat::ones(3, 3, CV_8U)); // its edge is half paper
    cv::resize(found, hands, hands.size(), 0, 0, cv::INTER_LINEAR);
    return (hands >= 128) & ~LettersBeside(cleaned, found);
}

// And the soft edges that such things leave on paper.
void Whiten(cv::Mat &cleaned, const cv::Mat &found, int around)
{
    constexpr int pale = 150;
    cv::Mat halo;
    cv::dilate(found, halo, cv::Mat::ones(2 * around + 1, 2 * around + 1, CV_8U));
    cleaned.setTo(cv::Scalar::all(255), found | (halo & (DarkestChannel(cleaned) > pale)));
}

} // namespace

void WhitenDeskAndHands(cv::Mat &cleaned, int spine)
{
    Whiten(cleaned, FindHands(cleaned), cleaned.cols / 150);
    Whiten(cleaned, FindDesk(cleaned, spine), 2);
    Whiten(cleaned, FindFold(cleaned, spine), 1);
}

} // namespace pagecam
