// Cleans a flattened spread: in black and white, or with an even, white background.

#include "capture/imaging/binarization.h"
#include "capture/imaging/dewarp_image.h"
#include "capture/imaging/image_process.h"
#include "capture/imaging/picture_tools.h"

#include <algorithm>
#include <cmath>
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

// The clean-up measures light and desk by the white paper around the print. A photograph up to the
// edges, coloured or dark paper has none: there it would take the page itself for shadow and desk.
bool HasPaperMargins(const cv::Mat &page)
{
    constexpr double leastShare = 0.78;                  // of the margins: a hand may hold the page
    constexpr double mostColour = 0.25, sameLight = 0.08; // of the brightest channel
    constexpr int darkest = 60, inset = 2;
    const cv::Size size(96, 136);
    cv::Mat small;
    cv::resize(page, small, size, 0, 0, cv::INTER_AREA);
    const cv::Mat light = BrightestChannel(small), dark = DarkestChannel(small);
    std::vector<cv::Point> margins;
    for (int x = inset; x < size.width - inset; x++)
        for (const int y : {inset, size.height - 1 - inset})
            margins.emplace_back(x, y);
    for (int y = inset; y < size.height - inset; y++)
        for (const int x : {inset, size.width - 1 - inset})
            margins.emplace_back(x, y);
    const auto isPaper = [&](cv::Point at) {
        const bool isFlat = at.y == inset || at.y == size.height - 1 - inset;
        const double here = light.at<uchar>(at);
        const double next = light.at<uchar>(at + (isFlat ? cv::Point(1, 0) : cv::Point(0, 1)));
        return here >= darkest && here - dark.at<uchar>(at) <= mostColour * here &&
               std::abs(next - here) <= sameLight * here;
    };
    const auto count = std::count_if(margins.begin(), margins.end(), isPaper);
    return static_cast<double>(count) >= leastShare * static_cast<double>(margins.size());
}

// The columns of the pages that the clean-up would spoil.
std::vector<cv::Range> PagesWithoutMargins(const cv::Mat &picture, int pageEdge)
{
    const int spine = std::clamp(pageEdge, 0, picture.cols);
    std::vector<cv::Range> pages;
    for (const cv::Range &page : {cv::Range(0, spine), cv::Range(spine, picture.cols)})
        if (!page.empty() && !HasPaperMargins(picture.colRange(page)))
            pages.push_back(page);
    return pages;
}

bool IsDark(const cv::Mat &page)
{
    constexpr double darkest = 90;
    return cv::mean(ToGray(page))[0] < darkest;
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
    constexpr int window = 121, offset = 18;
    cv::Mat content, noise, gray = ToGray(picture);
    DetectKeyInfo(picture, content, noise, pageEdge, ratio, 30);
    const std::vector<cv::Range> wholePages = PagesWithoutMargins(picture, pageEdge);
    CBinarization().LocalThreshold(picture, window, offset, picture);
    for (const cv::Range &page : wholePages) {
        content.colRange(page).setTo(255);
        if (!IsDark(gray.colRange(page)))
            continue;
        cv::Mat bright = ~gray.colRange(page); // writing is what is brighter
        CBinarization().LocalThreshold(bright, window, offset, bright);
        picture.colRange(page) = ~bright;
    }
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

    const cv::Mat sides = SideBands(picture.size(), ratio);
    WhitenDarkSides(picture, sides);
    // Letters keep the colours that they were photographed with.
    original.copyTo(picture, content & LetterEdges(picture) & ~sides);
    picture.setTo(cv::Scalar::all(255), WithHalo(noise, content));
    for (const cv::Range &page : PagesWithoutMargins(original, pageEdge))
        original.colRange(page).copyTo(picture.colRange(page));
}

} // namespace pagecam
