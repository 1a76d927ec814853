#include "capture/imaging/image_process.h"

#include "capture/imaging/geometry.h"
#include "capture/imaging/paper_light.h"
#include "capture/imaging/picture_tools.h"

#include <opencv2/imgproc.hpp>

#include <algorithm>
#include <array>

namespace
{

constexpr int minLight = 30; // darker estimates would only raise noise

// The brightness of every pixel once its paper is white, by light and by brightness.
using GainTable = std::array<std::array<uchar, 256>, 256>;

GainTable MakeGains(int whiteLevel)
{
    GainTable gains;
    for (int light = 0; light < 256; light++)
        for (int value = 0; value < 256; value++)
            gains[light][value] = static_cast<uchar>(
                std::clamp(value * (whiteLevel + 10) / std::max(light, minLight), 0, 255));
    return gains;
}

// Bright pixels of the paper's colour turn white; on documents only.
struct Whitening
{
    int darkest = 256;
    cv::Vec3b paper;
};

// Pastel paper becomes white like any other; on paper of a strong colour only white does.
Whitening WhitenDocument(const cv::Vec3b &paper, int whiteLevel)
{
    constexpr int darkestChannel = 190, noise = 20;
    const bool isPastel = *std::min_element(paper.val, paper.val + 3) >= darkestChannel;
    return {whiteLevel - noise, isPastel ? paper : cv::Vec3b::all(255)};
}

// How much of its tint a pixel keeps: none when it has the paper's, all when it differs clearly.
float TintKept(const uchar *pixel, int brightest, const cv::Vec3b &paper)
{
    constexpr int noise = 24, clear = 48; // of 255; a sharp limit would speckle soft tints
    int difference = 0;
    for (int i = 0; i < 3; i++)
        difference = std::max(difference, std::abs(pixel[i] * 255 - paper[i] * brightest));
    if (difference <= noise * brightest)
        return 0;
    return std::min(1.0f, (static_cast<float>(difference) / brightest - noise) / (clear - noise));
}

// Scales all channels by the same factor, so that hue and saturation stay.
void StretchColourRow(const uchar *source, const uchar *light, uchar *target, int columns,
                      const GainTable &gains, const Whitening &whitening)
{
    for (int x = 0; x < columns; x++, source += 3, target += 3) {
        const int brightest = std::max({source[0], source[1], source[2]});
        const int value = gains[light[x]][brightest];
        const float kept =
            value >= whitening.darkest ? TintKept(source, brightest, whitening.paper) : 1;
        if (kept == 0) {
            target[0] = target[1] = target[2] = static_cast<uchar>(value);
            continue;
        }
        const float factor = brightest ? kept * value / brightest : 0;
        const float white = (1 - kept) * value + 0.5f;
        for (int i = 0; i < 3; i++)
            target[i] = static_cast<uchar>(source[i] * factor + white);
    }
}

cv::Mat Stretch(const cv::Mat &source, const cv::Mat &light, int whiteLevel,
                const Whitening &whitening)
{
    const GainTable gains = MakeGains(whiteLevel);
    cv::Mat target(source.size(), source.type());
    for (int y = 0; y < source.rows; y++) {
        const uchar *from = source.ptr(y), *paper = light.ptr(y);
        if (source.channels() > 1)
            StretchColourRow(from, paper, target.ptr(y), source.cols, gains, whitening);
        else
            for (int x = 0; x < source.cols; x++)
                target.ptr(y)[x] = gains[paper[x]][from[x]];
    }
    return target;
}

} // namespace

bool CImageProcess::GrayStretchEx(cv::Mat &source, cv::Mat &destination, int gridWidth,
                                  int whiteLevel, int minPaperMean, EPageType pageType)
{
    if (&source != &destination)
        destination = source;
    if (IsEmptyPicture(source) || (source.type() != CV_8UC1 && source.type() != CV_8UC3))
        return false;
    const PaperLight light = MeasurePaperLight(source, gridWidth, minPaperMean, pageType);
    if (light.brightness.empty())
        return false;
    const bool isDocument = pageType == ePageDocument;
    destination = Stretch(source, light.brightness, whiteLevel,
                          isDocument ? WhitenDocument(light.colour, whiteLevel) : Whitening());
    return true;
}
