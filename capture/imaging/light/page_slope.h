#pragma once

#include <opencv2/core.hpp>

#include <vector>

// A page may lie slightly askew, and what is printed on it with it.

// Of the upright and level lines that most of these cells lie on.
float SlopeOf(const std::vector<cv::Point> &cells);
// As if the lines of that slope were upright and level.
std::vector<cv::Point> Turned(std::vector<cv::Point> cells, float slope);
