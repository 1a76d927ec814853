#pragma once

#include <opencv2/core.hpp>

// How much of a whole photograph is written on, from 0 to 1.
double WrittenShare(const cv::Mat &photograph);
