// Cleans a flattened spread: in black and white, or with an even, white background.

#include "capture/imaging/binarization.h"
#include "capture/imaging/dewarp_image.h"
#include "capture/imaging/image_process.h"
#include "capture/imaging/picture_tools.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <opencv2/imgproc.hpp>

namespace pagecam
{

namespace
{

using Contour = std::vector<cv::Point>;

void PaintWithRim(cv::Mat &mask, const Contour &contour)
{
    cv::drawContours(mask, std::vector<Contour>{contour}, 0, 255, 3);
    FillContour(mask, contour, 255);
}

int MeanOver(const cv::Mat &picture, const Contour &points)
{
    long long sum = 0;
    for (const cv::Point &point : points)
        sum += picture.at<uchar>(point);
    return static_cast<int>(sum / static_cast<long long>(points.size()));
}

bool TouchesBorder(cv::Rect box, cv::Size picture)
{
    return box.x < 2 || box.y < 2 || box.br().x >= picture.width - 2 ||
           box.br().y >= picture.height - 2;
}

// Small things at the border, and faint ones in the side margins.
bool IsMarginNoise(const Contour &contour, const cv::Mat &gradient, int sharp)
{
    const cv::Rect box = cv::boundingRect(contour);
    const int sideBand = static_cast<int>(static_cast<float>(gradient.cols) * 0.05f);
    if (TouchesBorder(box, gradient.size()) && std::min(box.width, box.height) < 2 * sideBand)
        return true;
    const bool inSideBand = box.br().x < sideBand || box.x > gradient.cols - sideBand;
    return inSideBand && MeanOver(gradient, contour) < sharp;
}

// A tall, thin blob along the spine.
bool IsSpineNoise(cv::Rect box, int pageEdge, int columns)
{
    return pageEdge > 0 && pageEdge < columns && box.x > pageEdge - 25 &&
           box.br().x < pageEdge + 25 && 2 * box.width < box.height;
}

// The left and the right band of a spread, where the desk shows.
cv::Mat SideBands(cv::Size size, float ratio)
{
    cv::Mat bands = cv::Mat::zeros(size, CV_8U);
    const int width = static_cast<int>(static_cast<float>(size.width) * ratio);
    const int right = static_cast<int>((1 - ratio) * static_cast<float>(size.width));
    bands.colRange(0, width).setTo(255);
    bands.colRange(right, std::min(right + width, size.width)).setTo(255);
    return bands;
}

void WhitenDarkSides(cv::Mat &picture, const cv::Mat &sides)
{
    cv::Mat dark = DarkestChannel(picture) <= 245;
    cv::dilate(dark, dark, cv::getStructuringElement(cv::MORPH_ELLIPSE, {5, 5}));
    dark &= sides;
    for (const Contour &contour : OuterContours(dark)) {
        const cv::Rect box = cv::boundingRect(contour);
        if (box.x < 2 || box.br().x >= picture.cols - 2)
            FillContour(picture, contour, cv::Scalar::all(255));
    }
}

// The outlines of letters: edges that belong to nothing larger.
cv::Mat LetterEdges(const cv::Mat &picture)
{
    cv::Mat edges;
    cv::Canny(ToGray(picture), edges, 60, 180);
    for (const Contour &contour : OuterContours(edges)) {
        const cv::Rect box = cv::boundingRect(contour);
        if (std::max(box.width, box.height) > 48)
            FillContour(edges, contour, 0);
    }
    return edges;
}

// How much of a page is bare paper: of one colour and, where a lamp throws a shadow, of two levels
// of light. What is printed in a photograph has many of both.
double ShareOfPaper(const cv::Mat &page)
{
    constexpr int columns = 48, rows = 64;
    constexpr float sameTint = 0.03f, darkest = 50;
    constexpr int levels = 24, sameLight = 3; // twelve levels double the light
    cv::Mat cells;
    cv::resize(page, cells, {columns * 8, rows * 8}, 0, 0, cv::INTER_AREA);
    cv::morphologyEx(cells, cells, cv::MORPH_CLOSE, cv::Mat::ones(13, 13, CV_8U)); // without text
    cv::resize(cells, cells, {columns, rows}, 0, 0, cv::INTER_AREA);

    std::vector<float> blues, reds;
    for (const cv::Vec3b &cell : cv::Mat_<cv::Vec3b>(cells)) {
        const float sum = static_cast<float>(std::max(1, cell[0] + cell[1] + cell[2]));
        blues.push_back(static_cast<float>(cell[0]) / sum);
        reds.push_back(static_cast<float>(cell[2]) / sum);
    }
    const auto median = [](std::vector<float> values) {
        std::nth_element(values.begin(), values.begin() + values.size() / 2, values.end());
        return values[values.size() / 2];
    };
    const float blue = median(blues), red = median(reds);

    std::vector<int> counts(levels + 2 * sameLight);
    for (int i = 0; i < columns * rows; i++) {
        const cv::Vec3b cell = cells.at<cv::Vec3b>(i / columns, i % columns);
        const float light = std::max({cell[0], cell[1], cell[2]});
        if (light < darkest || std::abs(blues[i] - blue) > sameTint ||
            std::abs(reds[i] - red) > sameTint)
            continue;
        const int level = static_cast<int>(12 * std::log2(255 / light));
        counts[std::min(level, levels - 1)]++;
    }
    int paper = 0;
    for (int light = 0; light < 2; light++) {
        int most = 0, first = 0;
        for (int level = 0; level < levels; level++) {
            const int sum =
                std::accumulate(counts.begin() + level, counts.begin() + level + sameLight, 0);
            if (sum > most) {
                most = sum;
                first = level;
            }
        }
        paper += most;
        std::fill_n(counts.begin() + first, sameLight, 0);
    }
    return static_cast<double>(paper) / (columns * rows);
}

// The share of a page on which the clean-up took a photograph for desk or for the gutter's shadow.
double ShareOfHiddenPrint(const cv::Mat &page, const cv::Mat &cleaned)
{
    constexpr int white = 250, darkerThanPaper = 150;
    constexpr double pale = 0.75;      // the darkest channel's part of the brightest
    constexpr double leastPaper = 0.5; // on a page without large photographs
    const cv::Size size(192, 272);
    cv::Mat before, after, tinted;
    cv::resize(page, before, size, 0, 0, cv::INTER_AREA);
    cv::resize(cleaned, after, size, 0, 0, cv::INTER_AREA);
    const cv::Mat light = BrightestChannel(before);
    light.convertTo(tinted, CV_8U, pale);
    const cv::Mat hidden = (DarkestChannel(after) >= white) &
                           ((DarkestChannel(before) < tinted) | (light < darkerThanPaper));
    const cv::Rect inner(6, 6, size.width - 12, size.height - 12); // desk may show at the rim
    const double share = static_cast<double>(cv::countNonZero(hidden(inner))) / inner.area();
    return share > 0 && ShareOfPaper(page) < leastPaper ? share : 0;
}

// Dark blobs fade into the paper around them: that goes too, but nothing that belongs to the page.
cv::Mat WithHalo(const cv::Mat &noise, const cv::Mat &content)
{
    const int reach = std::max(noise.rows, noise.cols) / 100;
    cv::Mat halo, kept;
    cv::dilate(noise, halo, cv::Mat::ones(2 * reach + 1, 2 * reach + 1, CV_8U));
    cv::dilate(content, kept, cv::Mat::ones(5, 5, CV_8U));
    return noise | (halo & ~kept);
}

} // namespace

void CDewarpImage::DetectKeyInfo(cv::Mat &picture, cv::Mat &content, cv::Mat &noise, int pageEdge,
                                 float ratio, int offset)
{
    if (IsEmptyPicture(picture))
        return;
    const cv::Mat dark = DarkestChannel(picture);
    const float longerSide = static_cast<float>(std::max(picture.rows, picture.cols));
    const int window = 2 * static_cast<int>(longerSide * ratio * 0.2f * 0.5f) + 1;
    const cv::Mat ink =
        dark <= EstimateBackground(dark, {0.2, BackgroundSettings::Box, window, offset, 40});

    cv::Mat gradient, unused;
    cv::morphologyEx(dark, gradient, cv::MORPH_GRADIENT, cv::Mat::ones(3, 3, CV_8U));
    const int sharp = static_cast<int>(
        cv::threshold(gradient, unused, 0, 255, cv::THRESH_BINARY | cv::THRESH_OTSU));

    noise = cv::Mat::zeros(picture.size(), CV_8U);
    for (const Contour &contour : OuterContours(ink))
        if (IsMarginNoise(contour, gradient, sharp) ||
            IsSpineNoise(cv::boundingRect(contour), pageEdge, picture.cols))
            PaintWithRim(noise, contour);
    content = ~noise & ink;
}

void CDewarpImage::Binarize(cv::Mat &picture, int pageEdge, float ratio, int)
{
    if (IsEmptyPicture(picture))
        return;
    cv::Mat content, noise;
    DetectKeyInfo(picture, content, noise, pageEdge, ratio, 30);
    CBinarization().LocalThreshold(picture, 121, 18, picture);
    picture |= ~content;
}

void CDewarpImage::RemoveBackground(cv::Mat &picture, int &pageEdge, float ratio, int offset)
{
    if (IsEmptyPicture(picture))
        return;
    cv::Mat content, noise;
    DetectKeyInfo(picture, content, noise, pageEdge, ratio, offset);
    const cv::Mat original = picture.clone();
    CImageProcess().GrayStretchEx(picture, picture, 200, 255, 90, ePageDocument);
    const cv::Mat stretched = picture.clone();

    const cv::Mat sides = SideBands(picture.size(), ratio);
    WhitenDarkSides(picture, sides);
    // Letters keep the colours that they were photographed with.
    original.copyTo(picture, content & LetterEdges(picture) & ~sides);
    picture.setTo(cv::Scalar::all(255), WithHalo(noise, content));

    // A photograph up to the edge stays as it is; beside others the paper may become white.
    constexpr double some = 0.001, much = 0.05;
    const int spine = std::clamp(pageEdge, 0, picture.cols);
    for (const cv::Range &page : {cv::Range(0, spine), cv::Range(spine, picture.cols)}) {
        if (page.empty())
            continue;
        const double hidden = ShareOfHiddenPrint(original.colRange(page), picture.colRange(page));
        if (hidden > some)
            (hidden > much ? original : stretched).colRange(page).copyTo(picture.colRange(page));
    }
}

} // namespace pagecam
