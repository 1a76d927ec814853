#include "capture/imaging/picture_tools.h"

#include <opencv2/imgproc.hpp>

#include <cmath>

namespace
{

cv::Mat ConvertToGray(const cv::Mat &picture, int code)
{
    if (picture.channels() == 1)
        return picture;
    cv::Mat gray;
    cv::cvtColor(picture, gray, code);
    return gray;
}

} // namespace

cv::Mat ToGray(const cv::Mat &picture)
{
    return ConvertToGray(picture, cv::COLOR_BGR2GRAY);
}

cv::Mat ToGrayBlueHeavy(const cv::Mat &picture)
{
    return ConvertToGray(picture, cv::COLOR_RGB2GRAY);
}

cv::Mat DarkestChannel(const cv::Mat &picture)
{
    if (picture.channels() == 1)
        return picture.clone();
    std::vector<cv::Mat> channels;
    cv::split(picture, channels);
    for (size_t i = 1; i < channels.size(); i++)
        cv::min(channels[0], channels[i], channels[0]);
    return channels[0];
}

cv::Mat EstimateBackground(const cv::Mat &gray, const BackgroundSettings &settings)
{
    cv::Mat small;
    cv::resize(gray, small, {}, settings.scale, settings.scale, cv::INTER_LINEAR);
    if (settings.filter == BackgroundSettings::Median)
        cv::medianBlur(small, small, settings.filterSize);
    else
        cv::blur(small, small, {settings.filterSize, settings.filterSize});
    cv::subtract(small, settings.offset, small);
    cv::max(small, settings.floor, small);

    cv::Mat background;
    cv::resize(small, background, gray.size(), 0, 0, cv::INTER_LINEAR);
    return background;
}

double EdgeThreshold(const cv::Mat &energy, double factor)
{
    cv::Scalar mean, deviation;
    cv::meanStdDev(energy, mean, deviation);
    return mean[0] + factor * std::sqrt(deviation[0]);
}

std::vector<std::vector<cv::Point>> OuterContours(const cv::Mat &mask)
{
    std::vector<std::vector<cv::Point>> contours;
    cv::findContours(mask, contours, cv::RETR_EXTERNAL, cv::CHAIN_APPROX_SIMPLE);
    return contours;
}

void FillContour(cv::Mat &picture, const std::vector<cv::Point> &contour, const cv::Scalar &value)
{
    const std::vector<std::vector<cv::Point>> contours{contour};
    cv::drawContours(picture, contours, 0, value, cv::FILLED);
}
