#pragma once

#include <opencv2/core.hpp>

#include <vector>

// Steps that several imaging operations have in common.

inline bool IsEmptyPicture(const cv::Mat &picture)
{
    return !picture.data || picture.empty();
}

// Gray with the usual weights (red 0.299, blue 0.114). A gray picture is returned as it is, sharing
// its pixels.
cv::Mat ToGray(const cv::Mat &picture);
// Gray with red and blue exchanged (blue 0.299, red 0.114): black-and-white output, codes and scene
// checks were tuned with these weights. Shares gray pictures too.
cv::Mat ToGrayBlueHeavy(const cv::Mat &picture);

// The darkest channel of each pixel: colours count as ink, only paper is bright.
cv::Mat DarkestChannel(const cv::Mat &picture);

// How bright the paper is around each pixel, less an offset: shrunk, smoothed, lowered, raised to a
// floor and enlarged again.
struct BackgroundSettings
{
    double scale = 0.1;
    int boxSize = 1; // side of the box filter on the shrunk picture
    int offset = 25;
    int floor = 40;
};
cv::Mat EstimateBackground(const cv::Mat &gray, const BackgroundSettings &settings);

// Strong edges are those above mean + factor * sqrt(standard deviation).
double EdgeThreshold(const cv::Mat &energy, double factor);

// Morphology that sees the given value beyond the picture's border.
void MorphologyWithSurround(cv::Mat &picture, int operation, int ellipseSize, int surround);

std::vector<std::vector<cv::Point>> OuterContours(const cv::Mat &mask, int method);
void FillContour(cv::Mat &picture, const std::vector<cv::Point> &contour, const cv::Scalar &value);
