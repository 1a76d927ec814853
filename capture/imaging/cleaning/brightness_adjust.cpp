#include "capture/imaging/cleaning/brightness_adjust.h"

#include "capture/imaging/basics/picture_tools.h"

#include <opencv2/imgproc.hpp>

namespace
{

struct Brightness
{
    double mean;
    double spread;
};

Brightness Measure(const cv::Mat &gray, const cv::Mat &mask)
{
    cv::Scalar mean, deviation;
    cv::meanStdDev(gray, mean, deviation, mask);
    return {mean[0], deviation[0]};
}

} // namespace

double CBrightnessAdjust::LagrangeInterp(const double *abscissae, const double *ordinates,
                                         int count, double position)
{
    double sum = 0;
    for (int i = 0; i < count; i++) {
        double product = 1;
        for (int j = 0; j < count; j++)
            if (j != i)
                product *= (position - abscissae[j]) / (abscissae[i] - abscissae[j]);
        sum += ordinates[i] * product;
    }
    return sum;
}

// Writing is pulled down to its own spread, paper up to white less its spread; black and white
// stay.
bool CBrightnessAdjust::DocumentImage(cv::Mat &picture)
{
    if (IsEmptyPicture(picture))
        return false;
    const cv::Mat gray = ToGrayBlueHeavy(picture);
    cv::Mat paper;
    cv::threshold(gray, paper, 0, 255, cv::THRESH_BINARY | cv::THRESH_OTSU);
    const Brightness dark = Measure(gray, ~paper), bright = Measure(gray, paper);
    const double levels[] = {0, dark.mean, bright.mean, 255};
    const double targets[] = {0, dark.spread, 255 - bright.spread, 255};
    if (dark.mean <= 0 || bright.mean <= dark.mean || bright.mean >= 255)
        return true; // one uniform level, or nothing to gain

    cv::Mat tones(1, 256, CV_8U);
    for (int i = 0; i < 256; i++)
        tones.at<uchar>(i) =
            static_cast<uchar>(std::clamp(LagrangeInterp(levels, targets, 4, i), 0.0, 255.0));
    if (picture.channels() == 1) {
        cv::LUT(picture, tones, picture);
        return true;
    }
    cv::Mat ycrcb, luma;
    cv::cvtColor(picture, ycrcb, cv::COLOR_BGR2YCrCb);
    cv::extractChannel(ycrcb, luma, 0);
    cv::LUT(luma, tones, luma);
    cv::insertChannel(luma, ycrcb, 0);
    cv::cvtColor(ycrcb, picture, cv::COLOR_YCrCb2BGR);
    return true;
}
