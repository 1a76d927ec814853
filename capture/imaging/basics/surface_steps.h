#pragma once

#include <opencv2/core.hpp>

namespace pagecam
{

// How much the colour changes from one side of a line to the other: the edge of a sheet is a step
// from surface to surface, the grain of a desk, writing and frames are lines.
class SurfaceSteps
{
public:
    // The wider the bands that are compared (in pixels), the less a line counts.
    SurfaceSteps(const cv::Mat &picture, int band);

    struct Step
    {
        int height = 0; // gray levels; 0 when there is none
        int offset = 0; // pixels from where it was looked for
    };
    Step FindHighest(cv::Point2d from, cv::Point2d towards, int reach) const;

    cv::Vec3d ChangeAt(cv::Point2d at, cv::Point2d across) const; // of each colour
    int HeightAt(cv::Point2d at, cv::Point2d across) const;
    // How much darker some colour becomes: behind a shadow the desk doesn't.
    int FallAt(cv::Point2d at, cv::Point2d across) const;

private:
    cv::Vec3b ColourAt(cv::Point2d at) const;

    cv::Mat m_smooth;
    const int m_band;
};

} // namespace pagecam
