#pragma once

#include <opencv2/core.hpp>

// Brightens the paper and darkens the writing of a colour picture, in place.
class CBrightnessAdjust
{
public:
    bool DocumentImage(cv::Mat &picture);
    // The polynomial through the points, at one position.
    double LagrangeInterp(const double *abscissae, const double *ordinates, int count,
                          double position);
};
