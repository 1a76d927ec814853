#include "capture/imaging/books/desk_and_hands.h"

#include "capture/imaging/basics/picture_tools.h"

#include <opencv2/imgproc.hpp>

#include <algorithm>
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
    return spine > 0 && box.x > spine - reach && box.br().x < spine + reach &&
           box.height < spread.height / 15 && cv::contourArea(dark) < mostFilled * box.area();
}

// Fills the gaps in what is no thin line.
cv::Mat WithoutGaps(const cv::Mat &row, int gap)
{
    constexpr int thickest = 7; // of lines
    cv::Mat thick;
    cv::morphologyEx(row, thick, cv::MORPH_OPEN, cv::Mat::ones(1, thickest, CV_8U));
    cv::morphologyEx(thick, thick, cv::MORPH_CLOSE, cv::Mat::ones(1, gap, CV_8U));
    return row | thick;
}

// The outline of the pages is known to a few pixels: no more than that of the desk shows along the
// upper edge, or of the pages below. What goes on further in is print, with all that lies between.
cv::Mat DeskAbove(const cv::Mat &dark, int depth, int spine)
{
    constexpr int edge = 3; // may have the colours of both
    const auto share = [&](int row) { return cv::mean(dark.row(row))[0] / 255; };
    if (share(depth) > 0.7 && share(2 * depth) < 0.2)
        depth *= 2;
    cv::Mat desk = cv::Mat::zeros(dark.size(), CV_8U), print = dark.row(depth).clone();
    cv::Mat deeper = desk.rowRange(depth, dark.rows), further;
    cv::morphologyEx(dark.rowRange(depth, dark.rows), further, cv::MORPH_OPEN,
                     cv::Mat::ones(1, 7, CV_8U)); // without the fold
    for (const Contour &contour : OuterContours(further)) {
        const cv::Rect box = cv::boundingRect(contour);
        if (box.y > 0 || !IsWedgeAtFold(contour, spine, dark.size()))
            continue;
        FillContour(deeper, contour, 255);
        print.colRange(box.x, box.br().x) = 0;
    }
    cv::Mat run = ~WithoutGaps(print, dark.cols / 30);
    for (int y = 0; y < depth; y++) {
        if (y >= edge)
            run &= dark.row(y);
        run.copyTo(desk.row(y));
    }
    return desk;
}

cv::Mat FindDesk(const cv::Mat &cleaned, int spine)
{
    constexpr int slivers = 120; // make up the spread's width
    const int depth = std::max(cleaned.cols / slivers, 1);
    cv::Mat dark = DarkestChannel(cleaned) < white, desk = cv::Mat::zeros(dark.size(), CV_8U);
    for (int turn = 0; turn < 4; turn++) {
        const int fold = turn % 2 ? -1 : turn ? dark.cols - spine : spine;
        if (dark.rows > 2 * depth)
            desk |= DeskAbove(dark, depth, fold);
        cv::rotate(dark, dark, cv::ROTATE_90_CLOCKWISE);
        cv::rotate(desk, desk, cv::ROTATE_90_CLOCKWISE);
    }
    return desk;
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

// A printed mark at the page's side has corners, a finger has none.
bool HasCorners(const Contour &outline)
{
    constexpr double inset = 0.08;
    const cv::Rect box = cv::boundingRect(outline);
    const float off = static_cast<float>(inset * std::min(box.width, box.height));
    const cv::Rect2f inner(static_cast<float>(box.x) + off, static_cast<float>(box.y) + off,
                           static_cast<float>(box.width - 1) - 2 * off,
                           static_cast<float>(box.height - 1) - 2 * off);
    const cv::Point2f corners[] = {inner.tl(), inner.br(), {inner.x, inner.br().y},
                                   {inner.br().x, inner.y}};
    return std::all_of(std::begin(corners), std::end(corners), [&](cv::Point2f corner) {
        return cv::pointPolygonTest(outline, corner, false) >= 0;
    });
}

// Fingers come in over an edge, lie on paper and mostly have the colours of skin.
bool IsHand(const Contour &outline, const cv::Mat &skin, const cv::Mat &paper)
{
    constexpr int shade = 9, around = 25;
    constexpr double leastSkin = 0.6, leastPaper = 0.25;
    const cv::Rect box = cv::boundingRect(outline);
    if (!ReachesBorder(outline, skin.size()) || std::min(box.width, box.height) > skin.cols / 6 ||
        HasCorners(outline))
        return false;
    cv::Mat inside = cv::Mat::zeros(skin.size(), CV_8U), near, rim;
    FillContour(inside, outline, 255);
    cv::dilate(inside, near, cv::Mat::ones(shade, shade, CV_8U));
    cv::dilate(inside, rim, cv::Mat::ones(around, around, CV_8U));
    return cv::mean(skin, inside)[0] > leastSkin * 255 &&
           cv::mean(paper, rim & ~near)[0] > leastPaper * 255;
}

cv::Mat FindHands(const cv::Mat &cleaned)
{
    constexpr int width = 800, thinnest = 9, pale = 220, white = 235;
    cv::Mat hands = cv::Mat::zeros(cleaned.size(), CV_8U);
    if (cleaned.channels() < 3)
        return hands;
    cv::Mat small, channels[3];
    cv::resize(cleaned, small, {width, std::max(1, cleaned.rows * width / cleaned.cols)}, 0, 0,
               cv::INTER_AREA);
    cv::split(small, channels);
    const auto &[blue, green, red] = channels;
    const cv::Mat skin = (blue < green) & (green < 0.94 * red) & (blue < 0.85 * red);
    cv::Mat tinted = (blue < pale) & (blue < 0.95 * red); // with the hand's edges in the shade
    cv::morphologyEx(tinted, tinted, cv::MORPH_OPEN, cv::Mat::ones(thinnest, thinnest, CV_8U));
    const cv::Mat paper = DarkestChannel(small) >= white;
    cv::Mat found = cv::Mat::zeros(skin.size(), CV_8U);
    for (const Contour &outline : OuterContours(tinted))
        if (IsHand(outline, skin, paper))
            FillContour(found, outline, 255);
    cv::dilate(found, found, cv::Mat::ones(3, 3, CV_8U)); // its edge is half paper
    cv::resize(found, hands, hands.size(), 0, 0, cv::INTER_LINEAR);
    return hands >= 128;
}

// And the soft edges that such things leave on paper.
void Whiten(cv::Mat &cleaned, const cv::Mat &found)
{
    constexpr int pale = 150;
    const int around = std::max(cleaned.rows, cleaned.cols) / 150;
    cv::Mat halo;
    cv::dilate(found, halo, cv::Mat::ones(2 * around + 1, 2 * around + 1, CV_8U));
    cleaned.setTo(cv::Scalar::all(255), found | (halo & (DarkestChannel(cleaned) > pale)));
}

} // namespace

void WhitenDeskAndHands(cv::Mat &cleaned, int spine)
{
    Whiten(cleaned, FindHands(cleaned));
    Whiten(cleaned, FindDesk(cleaned, spine));
    cleaned.setTo(cv::Scalar::all(255), FindFold(cleaned, spine));
}

} // namespace pagecam
