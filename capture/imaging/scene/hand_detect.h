#pragma once

#include <opencv2/core.hpp>

// Whether a hand reaches into the picture: 1 yes, 0 no, -1 when the picture is unusable.
class CHandDetect
{
public:
    // Skin by its distance from a centre in the two colour-difference channels.
    int DetectHand(cv::Mat picture, int squaredDistanceLimit);
    // Skin by hue (0 to 1) outside two limits, where the picture is bright enough.
    int DetectHand(cv::Mat picture, float lowerHue, float upperHue, float minValue);
};
