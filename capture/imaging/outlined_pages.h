#pragma once

#include <opencv2/core.hpp>

#include <vector>

struct SearchSettings
{
    double thresholdFactor;
    int medianSize;
    int kernelSize;
    float scale;
    float minAreaRatio;
};

constexpr double minPageAspect = 0.12; // a ruler is not a page, nor is a streak in the grain

// Crumpled sheets, round things and pages that run out of the frame have no four straight sides,
// but they have an outline.
std::vector<cv::RotatedRect> FindOutlinedPages(const cv::Mat &source,
                                               const SearchSettings &settings);

// The checks of a table cloth have outlines too, but the colour of what lies around them.
bool StandsOut(const cv::Mat &picture, const std::vector<cv::Point> &contour);
