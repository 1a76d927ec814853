#pragma once

#include <opencv2/core.hpp>

// The rim of a shadow that comes in on one side of a printed picture and leaves on another runs on
// in between. Changes the light there, where that explains what lies on the paper around. The
// picture is a mask of cells; the value is the page's brightest channel.
void RunRimsThrough(const cv::Mat &picture, const cv::Mat &value, cv::Mat &light);
