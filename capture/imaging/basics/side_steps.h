#pragma once

#include <opencv2/core.hpp>

#include <optional>

// What changes from one side of a line to the other, on average all along it: noise and grain
// vanish in that, a sheet's edge remains, however faint it is.
struct SideStep
{
    cv::Vec3f change;  // in gray levels, towards where the line's normal (way.y, -way.x) points
    double height = 0; // of the change
    double clear = 0;  // the share of the line along which it changes like that
};

// The picture (blue, green and red) should be free of writing and slightly smoothed.
SideStep StepAlong(const cv::Mat &smooth, cv::Point2f from, cv::Point2f to);

// The mean between two places; none when one lies outside the picture.
std::optional<cv::Vec3f> ColourAlong(const cv::Mat &picture, cv::Point2f from, cv::Point2f to);
