#pragma once

#include <opencv2/core.hpp>
#include <opencv2/imgproc.hpp>

#include <vector>

// Steps that several imaging operations have in common.

// Nothing to work on. Pictures have 8 bits a sample, and one, three or four channels; the
// operations can't look into others and refuse them like empty ones.
inline bool IsEmptyPicture(const cv::Mat &picture)
{
    const int channels = picture.channels();
    return picture.empty() || picture.depth() != CV_8U || channels == 2 || channels > 4;
}

// Gray with the usual weights (red 0.299, blue 0.114). A gray picture is returned as it is, sharing
// its pixels.
cv::Mat ToGray(const cv::Mat &picture);
// Gray with red and blue exchanged (blue 0.299, red 0.114): black-and-white output, codes and scene
// checks were tuned with these weights. Shares gray pictures too.
cv::Mat ToGrayBlueHeavy(const cv::Mat &picture);

// Blue, green and red, or gray. Without an opacity channel it is the picture itself.
cv::Mat WithoutOpacity(const cv::Mat &picture);

// The darkest channel of each pixel: colours count as ink, only paper is bright.
cv::Mat DarkestChannel(const cv::Mat &picture);
// The brightest one: the value of the HSV colour model.
cv::Mat BrightestChannel(const cv::Mat &picture);

// Bilinear, and never to nothing.
cv::Mat Shrink(const cv::Mat &picture, double scale);
// Where a point of the picture lies in the shrunk one, and back: a small pixel's centre is the
// centre of those that it stands for.
inline cv::Point2f ShrinkPoint(cv::Point2f point, float scale)
{
    return {(point.x + 0.5f) * scale - 0.5f, (point.y + 0.5f) * scale - 0.5f};
}
inline cv::Point2f EnlargePoint(cv::Point2f point, float scale)
{
    return {(point.x + 0.5f) / scale - 0.5f, (point.y + 0.5f) / scale - 0.5f};
}

// How bright the paper is around each pixel: shrunk, smoothed, lowered by an offset, raised to a
// floor and enlarged again.
struct BackgroundSettings
{
    enum Filter
    {
        Box,
        Median
    };

    double scale; // of the small picture on which the smoothing runs
    Filter filter;
    int filterSize; // odd, on the small picture
    int offset;
    int floor;
};
// Only the steps on a picture that is small already.
cv::Mat SmoothBackground(const cv::Mat &small, const BackgroundSettings &settings);
cv::Mat EstimateBackground(const cv::Mat &gray, const BackgroundSettings &settings);

// Strong edges are those above mean + factor * sqrt(standard deviation).
double EdgeThreshold(const cv::Mat &energy, double factor);

std::vector<std::vector<cv::Point>> OuterContours(const cv::Mat &mask,
                                                  int method = cv::CHAIN_APPROX_SIMPLE);
// Within a few pixels, as the outline of an arm does.
bool ReachesBorder(const std::vector<cv::Point> &outline, cv::Size picture);
void FillContour(cv::Mat &picture, const std::vector<cv::Point> &contour, const cv::Scalar &value);
