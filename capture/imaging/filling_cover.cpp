#include "capture/imaging/filling_cover.h"

#include "capture/imaging/picture_tools.h"
#include "capture/imaging/quantile.h"
#include "capture/imaging/written_strip.h"

#include <algorithm>
#include <vector>

namespace
{

constexpr int darkPaper = 110; // gray level

using Colours = std::vector<cv::Vec3b>;

// Of some places all over the picture.
struct Samples
{
    Samples(const cv::Mat &picture, const Sheet &sheet)
    {
        constexpr int every = 6; // pixels
        cv::Mat mask = cv::Mat::zeros(picture.size(), CV_8U);
        FillContour(mask, {sheet.corners.begin(), sheet.corners.end()}, 255);
        for (int y = 0; y < picture.rows; y += every)
            for (int x = 0; x < picture.cols; x += every)
                (mask.at<uchar>(y, x) ? inside : rest).push_back(picture.at<cv::Vec3b>(y, x));
        for (const cv::Mat &border :
             {mask.row(0), mask.row(mask.rows - 1), mask.col(0), mask.col(mask.cols - 1)})
            runsOut |= cv::countNonZero(border) > std::min(mask.rows, mask.cols) / 2;
    }

    double Share() const
    {
        return static_cast<double>(inside.size()) /
               static_cast<double>(inside.size() + rest.size());
    }

    Colours inside, rest;
    bool runsOut = false;
};

cv::Vec3f Usual(const Colours &colours)
{
    cv::Vec3f usual;
    std::vector<uchar> levels(colours.size());
    for (int i = 0; i < 3; i++) {
        std::transform(colours.begin(), colours.end(), levels.begin(),
                       [i](const cv::Vec3b &colour) { return colour[i]; });
        usual[i] = Median(levels);
    }
    return usual;
}

bool AreSameDarkColour(const cv::Vec3f &a, const cv::Vec3f &b)
{
    constexpr double sameTint = 8;   // gray levels
    constexpr float mostFall = 1.4f; // of the light
    const float light = b.dot(a) / std::max(1.0f, a.dot(a));
    return cv::sum(a)[0] < 3 * darkPaper && light < mostFall && light > 1 / mostFall &&
           cv::norm(b - a * light) < sameTint;
}

bool IsPalePaper(const Colours &colours)
{
    constexpr double most = 0.7;
    const auto pale = std::count_if(colours.begin(), colours.end(), [](const cv::Vec3b &colour) {
        return std::min({colour[0], colour[1], colour[2]}) > darkPaper;
    });
    return static_cast<double>(pale) > most * static_cast<double>(colours.size());
}

// The name of a mat is smaller than a title, and has no second line beyond the sheet.
bool HasTitleBeside(cv::Size picture, const CloseView &view, const Sheet &sheet)
{
    constexpr float alone = 0.04f, withAnother = 0.025f; // of the picture
    const auto length = static_cast<float>(std::max(picture.width, picture.height));
    for (size_t side = 0; side < 2; side++) {
        const float above = HeightOfWriting(view, StripBeyond(sheet.corners, side, length)),
                    below = HeightOfWriting(view, StripBeyond(sheet.corners, side + 2, length));
        if (above + below >= (std::min(above, below) > 0 ? withAnother : alone) * length)
            return true;
    }
    return false;
}

} // namespace

bool IsOnlyPartOfCover(const cv::Mat &picture, const CloseView &view, const Sheet &sheet)
{
    constexpr double largestPicture = 0.36, leastPart = 0.5; // of the photograph
    const Samples samples(picture, sheet);
    if (samples.Share() <= largestPicture)
        return !IsPalePaper(samples.inside) && HasTitleBeside(picture.size(), view, sheet);
    return samples.runsOut && samples.Share() >= leastPart && !samples.rest.empty() &&
           AreSameDarkColour(Usual(samples.inside), Usual(samples.rest));
}
