#include "capture/imaging/image_process.h"

#include "capture/imaging/geometry.h"
#include "capture/imaging/paper_light.h"
#include "capture/imaging/picture_tools.h"

#include <opencv2/imgproc.hpp>

#include <algorithm>
#include <array>

namespace
{

constexpr double borderBand = 0.05; // of each side
constexpr int minLight = 60;        // darker estimates would only raise noise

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

// Below a fifth of full saturation. The bounds are those of an 8-bit saturation of 51.
bool IsPale(int brightest, int darkest)
{
    return (brightest - darkest) * 510 < brightest * 101;
}

struct StretchRules
{
    int whiteLevel;
    bool isDocument; // paper becomes white and loses its tint
};

int BrightenPixel(int gained, bool isPale, bool isAtBorder, const StretchRules &rules)
{
    const bool isPaper =
        rules.isDocument && isPale && isAtBorder && gained >= rules.whiteLevel - 40;
    return isPaper ? rules.whiteLevel : gained;
}

void StretchGrayRow(const uchar *source, const uchar *light, uchar *target, int columns,
                    const cv::Range &inner, const GainTable &gains, const StretchRules &rules)
{
    for (int x = 0; x < columns; x++) {
        const bool isAtBorder = x < inner.start || x >= inner.end;
        target[x] =
            static_cast<uchar>(BrightenPixel(gains[light[x]][source[x]], true, isAtBorder, rules));
    }
}

// Scales all channels by the same factor, so that hue and saturation stay.
void StretchColourRow(const uchar *source, const uchar *light, uchar *target, int columns,
                      const cv::Range &inner, const GainTable &gains, const StretchRules &rules)
{
    for (int x = 0; x < columns; x++, source += 3, target += 3) {
        const int brightest = std::max({source[0], source[1], source[2]});
        const int darkest = std::min({source[0], source[1], source[2]});
        const bool isPale = IsPale(brightest, darkest);
        const bool isAtBorder = x < inner.start || x >= inner.end;
        const int value = BrightenPixel(gains[light[x]][brightest], isPale, isAtBorder, rules);
        if (rules.isDocument && isPale && value >= rules.whiteLevel - 20) {
            target[0] = target[1] = target[2] = static_cast<uchar>(value);
            continue;
        }
        const float factor = brightest ? static_cast<float>(value) / brightest : 0;
        for (int i = 0; i < 3; i++)
            target[i] = static_cast<uchar>(source[i] * factor + 0.5f);
    }
}

cv::Mat Stretch(const cv::Mat &source, const cv::Mat &light, const StretchRules &rules)
{
    const GainTable gains = MakeGains(rules.whiteLevel);
    const int sideBand = static_cast<int>(source.cols * borderBand);
    const int topBand = static_cast<int>(source.rows * borderBand);
    cv::Mat target(source.size(), source.type());
    const auto stretchRow = source.channels() == 1 ? StretchGrayRow : StretchColourRow;
    for (int y = 0; y < source.rows; y++) {
        const bool isAtBorder = y < topBand || y >= source.rows - topBand;
        const cv::Range inner =
            isAtBorder ? cv::Range(0, 0) : cv::Range(sideBand, source.cols - sideBand);
        stretchRow(source.ptr(y), light.ptr(y), target.ptr(y), source.cols, inner, gains, rules);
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
    const cv::Mat light = MeasurePaperLight(source, gridWidth, minPaperMean, pageType);
    if (light.empty())
        return false;
    destination = Stretch(source, light, {whiteLevel, pageType == ePageDocument});
    return true;
}
