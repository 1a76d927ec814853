#include "capture/imaging/sheets/filling_page.h"

#include "capture/imaging/basics/picture_tools.h"
#include "capture/imaging/basics/quantile.h"
#include "capture/imaging/sheets/captions.h"

#include <algorithm>
#include <vector>

namespace
{

using Colours = std::vector<cv::Vec3f>;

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

bool IsPale(const cv::Vec3f &colour)
{
    constexpr float darkPaper = 110; // gray level
    return colour.dot({0.114f, 0.587f, 0.299f}) > darkPaper;
}

// Pale and mostly bare, which photographs aren't.
bool IsPaper(const Colours &colours, const cv::Vec3f &usual)
{
    constexpr double most = 0.65, tolerance = 20;
    const auto bare = std::count_if(colours.begin(), colours.end(), [&usual](cv::Vec3f colour) {
        return cv::norm(colour, usual, cv::NORM_INF) < tolerance;
    });
    return IsPale(usual) && static_cast<double>(bare) > most * static_cast<double>(colours.size());
}

// A dark mat has its maker's name at its rim; a cover with its title there has more on the other
// side.
bool HasCaption(cv::Size2f picture, const CloseView &view, const Sheet &sheet,
                const cv::Vec3f &ground)
{
    const float rim = IsPale(ground) ? 0 : 0.09f;
    const cv::Rect2f inner(cv::Point2f(picture * rim), picture * (1 - 2 * rim));
    const std::vector<cv::Point2f> captions = FindCaptions(view, sheet, ground);
    return std::any_of(captions.begin(), captions.end(), [&](cv::Point2f middle) {
        return inner.contains(middle) || cv::norm(middle - captions.front()) > picture.height / 2;
    });
}

} // namespace

bool IsOnlyPartOfPage(const cv::Mat &picture, const CloseView &view, const Sheet &sheet)
{
    constexpr double large = 0.5; // of the photograph: no second sheet lies beside it
    constexpr double largestLabel = 0.2, darker = 0.8;
    const Samples samples(picture, sheet);
    if (samples.inside.empty() || samples.rest.empty())
        return false;
    const cv::Vec3f own = MedianColour(samples.inside), ground = MedianColour(samples.rest);
    const auto hasCaption = [&] { return HasCaption(picture.size(), view, sheet, ground); };
    if (samples.Share() >= large)
        return IsPale(ground) ? hasCaption() : samples.runsOut && IsSameSurface(own, ground);
    // A paper is taken for print only where it is a gray picture on a pale page or a label on a
    // dark cover: what is written beside a sheet on a pale desk may stand on a second sheet.
    const bool mayBePrint =
        IsPale(ground) ? cv::norm(own) < darker * cv::norm(ground) : samples.Share() < largestLabel;
    return (mayBePrint || !IsPaper(samples.inside, own)) && hasCaption();
}
