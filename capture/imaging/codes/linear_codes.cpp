#include "capture/imaging/codes/linear_codes.h"

#include "capture/imaging/basics/picture_tools.h"
#include "capture/imaging/basics/steps.h"

#include <opencv2/imgproc.hpp>

#include <algorithm>
#include <cmath>

namespace
{

constexpr int kBlock = 8;             // pixels
constexpr int kSmallestPicture = 200; // of the shorter side

// How the brightness changes around each block's upper left corner: the means of the squared slopes
// and their product.
struct Slopes
{
    cv::Mat xx, yy, xy;
};

// Bars that lie side by side. The rectangle's width runs across them, and includes quiet zones.
using Bars = cv::RotatedRect;

// Every other pixel is enough: the slopes look at both neighbours.
cv::Vec3f SlopesInBlock(const uchar *pixels, size_t step)
{
    int xx = 0, yy = 0, xy = 0;
    for (int y = 1; y < kBlock; y += 2)
        for (int x = 1; x < kBlock; x += 2) {
            const uchar *at = pixels + y * step + x, *above = at - step, *below = at + step;
            const int falling = below[1] - above[-1], rising = above[1] - below[-1];
            const int dx = (3 * (falling + rising) + 10 * (at[1] - at[-1])) / 16;
            const int dy = (3 * (falling - rising) + 10 * (*below - *above)) / 16;
            xx += dx * dx;
            yy += dy * dy;
            xy += dx * dy;
        }
    return cv::Vec3f(cv::Vec3i(xx, yy, xy)) * (4.0f / (kBlock * kBlock));
}

Slopes MeasureSlopes(const cv::Mat &gray)
{
    cv::Mat blocks((gray.rows - 1) / kBlock, (gray.cols - 1) / kBlock, CV_32FC3);
    for (int y = 0; y < blocks.rows; y++)
        for (int x = 0; x < blocks.cols; x++)
            blocks.at<cv::Vec3f>(y, x) = SlopesInBlock(gray.ptr(y * kBlock, x * kBlock), gray.step);
    cv::blur(blocks, blocks, {2, 2});
    std::vector<cv::Mat> planes;
    cv::split(blocks, planes);
    return {planes[0], planes[1], planes[2]};
}

// Where strong slopes share one direction. A single line, such as those of a table around the bars,
// is too narrow to stay.
cv::Mat MarkBars(const Slopes &slopes)
{
    constexpr double minEnergy = 200, minShare = 0.65;
    cv::Mat common;
    cv::magnitude(slopes.xx - slopes.yy, 2 * slopes.xy, common);
    const cv::Mat energy = slopes.xx + slopes.yy;
    cv::Mat bars = (energy > minEnergy) & (common > minShare * energy);
    cv::morphologyEx(bars, bars, cv::MORPH_OPEN, cv::Mat::ones(3, 3, CV_8U));
    ShowStep("bars", bars);
    return bars;
}

cv::Rect2f UprightBox(const std::vector<cv::Point2f> &points)
{
    const auto [left, right] = std::minmax_element(
        points.begin(), points.end(), [](cv::Point2f a, cv::Point2f b) { return a.x < b.x; });
    const auto [top, bottom] = std::minmax_element(
        points.begin(), points.end(), [](cv::Point2f a, cv::Point2f b) { return a.y < b.y; });
    return {left->x, top->y, right->x - left->x, bottom->y - top->y};
}

// Turns a point of upright bars to where they lie.
cv::Matx22f TurnBy(float degrees)
{
    const double angle = degrees * CV_PI / 180;
    const float c = static_cast<float>(std::cos(angle)), s = static_cast<float>(std::sin(angle));
    return {c, -s, s, c};
}

// The marked blocks of a box as bars; none when they don't fill a rectangle.
Bars Enclose(const cv::Mat &marked, cv::Rect box, const Slopes &slopes)
{
    const auto mean = [&](const cv::Mat &plane) { return cv::mean(plane(box), marked)[0]; };
    const double direction = std::atan2(2 * mean(slopes.xy), mean(slopes.xx) - mean(slopes.yy)) / 2;
    const float angle = static_cast<float>(direction * 180 / CV_PI);
    const cv::Matx22f turn = TurnBy(angle);
    std::vector<cv::Point> blocks;
    cv::findNonZero(marked, blocks);
    std::vector<cv::Point2f> upright;
    for (const cv::Point &block : blocks)
        upright.push_back(turn.t() * cv::Point2f(block + box.tl()));
    const cv::Rect2f bars = UprightBox(upright);
    constexpr float minFilling = 0.5f, minWidth = 5;
    if (static_cast<float>(blocks.size()) < minFilling * bars.area() || bars.width < minWidth)
        return {};
    const float quietZones = 7 + 0.2f * bars.width;
    const cv::Point2f centre = turn * ((bars.tl() + bars.br()) / 2);
    const cv::Size2f size(bars.width + quietZones, bars.height);
    return {centre * kBlock, size * float(kBlock), angle};
}

std::vector<Bars> FindBars(const cv::Mat &gray)
{
    const Slopes slopes = MeasureSlopes(gray);
    cv::Mat labels, boxes, centres;
    const int count = cv::connectedComponentsWithStats(MarkBars(slopes), labels, boxes, centres);
    std::vector<Bars> found;
    for (int label = 1; label < count; label++) {
        const int *at = boxes.ptr<int>(label);
        const cv::Rect box(at[cv::CC_STAT_LEFT], at[cv::CC_STAT_TOP], at[cv::CC_STAT_WIDTH],
                           at[cv::CC_STAT_HEIGHT]);
        const Bars bars = Enclose(labels(box) == label, box, slopes);
        if (!bars.size.empty())
            found.push_back(bars);
    }
    return found;
}

// Upright, twice as fine as the picture in which they were found, and with each row the mean of
// several.
cv::Mat CutOut(const cv::Mat &gray, const Bars &bars, float scale)
{
    constexpr int rowsInOne = 7, rowStep = 4;
    const cv::Size size(cvRound(2 * scale * bars.size.width), cvRound(scale * bars.size.height));
    const cv::Matx22f toPicture = TurnBy(bars.angle) * cv::Matx22f(0.5f / scale, 0, 0, 1 / scale);
    const cv::Point2f corner = bars.center - toPicture * (cv::Point2f(cv::Size2f(size)) / 2);
    const cv::Matx23f sampling(toPicture(0, 0), toPicture(0, 1), corner.x, //
                               toPicture(1, 0), toPicture(1, 1), corner.y);
    cv::Mat cut;
    cv::warpAffine(gray, cut, sampling, size, cv::INTER_CUBIC | cv::WARP_INVERSE_MAP,
                   cv::BORDER_REPLICATE);
    cv::blur(cut, cut, {1, rowsInOne});
    cv::resize(cut, cut, {cut.cols, std::max(cut.rows / rowStep, 3)}, 0, 0, cv::INTER_NEAREST);
    return cut;
}

// Brings out thin bars, from which blur takes most: the more, the farther it reaches.
cv::Mat Sharpen(const cv::Mat &cut, double reach)
{
    constexpr double amount = 3;
    cv::Mat soft, sharp;
    cv::GaussianBlur(cut, soft, {0, 1}, reach);
    cv::addWeighted(cut, 1 + amount, soft, -amount, 0, sharp);
    return sharp;
}

// ZBar tells a point for each row in which it has read a linear code.
size_t RowsOf(const ScannedCode &code)
{
    return code.outline.size();
}

// Adds the rows of a picture to what was told by others of the same bars.
void AddRows(const cv::Mat &picture, std::vector<ScannedCode> &told)
{
    std::vector<ScannedCode> found;
    ScanWithZBar(picture, CodeKinds::AllButQr, found);
    for (const ScannedCode &code : found) {
        const auto known =
            std::find_if(told.begin(), told.end(), [&code](const ScannedCode &other) {
                return other.name == code.name && other.text == code.text;
            });
        if (known == told.end())
            told.push_back(code);
        else
            known->outline.insert(known->outline.end(), code.outline.begin(), code.outline.end());
    }
}

bool IsTold(const std::vector<ScannedCode> &told, double rows)
{
    return std::any_of(told.begin(), told.end(),
                       [rows](const ScannedCode &code) { return RowsOf(code) >= rows; });
}

// Some rows are misread, of blurred bars many alike. A single check digit lets every tenth wrong
// number pass, so a product's must be told by many rows, and clearly more than any other.
std::vector<ScannedCode> Elect(const std::vector<ScannedCode> &told, double manyRows)
{
    constexpr size_t outvoted = 3; // times as many rows
    std::vector<ScannedCode> elected;
    for (const ScannedCode &code : told) {
        const std::string kind = code.name.substr(0, 3);
        const bool isProduct = kind == "EAN" || kind == "UPC";
        const bool hasRival = std::any_of(told.begin(), told.end(), [&](const ScannedCode &other) {
            return other.name == code.name && other.text != code.text &&
                   other.text.size() == code.text.size() &&
                   (isProduct ? outvoted * RowsOf(other) > RowsOf(code)
                              : RowsOf(other) > outvoted * RowsOf(code));
        });
        if (!hasRival && (!isProduct || RowsOf(code) >= manyRows))
            elected.push_back(code);
    }
    return elected;
}

// Each reader sees codes that the other misses.
std::vector<ScannedCode> ReadCut(const cv::Mat &cut, const OutsideReader &outside)
{
    const double manyRows = 0.7 * cut.rows;
    std::vector<ScannedCode> told;
    AddRows(cut, told);
    for (const double reach : {2.0, 3.0})
        if (!IsTold(told, manyRows))
            AddRows(Sharpen(cut, reach), told);
    std::vector<ScannedCode> codes = Elect(told, manyRows);
    if (codes.empty())
        codes = outside.Read(cut);
    return codes.empty() ? outside.Read(Sharpen(cut, 2)) : codes;
}

bool Contains(const Bars &bars, cv::Point2f point)
{
    std::vector<cv::Point2f> corners(4);
    bars.points(corners.data());
    return cv::pointPolygonTest(corners, point, false) >= 0;
}

} // namespace

std::vector<ScannedCode> ReadLinearCodes(const cv::Mat &gray, const OutsideReader &outside)
{
    std::vector<ScannedCode> codes;
    std::vector<Bars> read;
    // Wide bars are found in smaller pictures. What was read needn't be read again there.
    cv::Mat picture = gray;
    float scale = 1;
    while (std::min(picture.cols, picture.rows) > (scale == 1 ? 2 * kBlock : kSmallestPicture)) {
        for (Bars bars : FindBars(picture)) {
            bars = {EnlargePoint(bars.center, scale), bars.size / scale, bars.angle};
            if (std::any_of(read.begin(), read.end(),
                            [&](const Bars &other) { return Contains(other, bars.center); }))
                continue;
            const cv::Mat cut = CutOut(gray, bars, scale);
            ShowStep("bars of a code", cut);
            const std::vector<ScannedCode> found = ReadCut(cut, outside);
            codes.insert(codes.end(), found.begin(), found.end());
            if (!found.empty())
                read.push_back(bars);
        }
        picture = Shrink(picture, 0.5);
        scale /= 2;
    }
    return codes;
}
