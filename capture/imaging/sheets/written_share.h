#pragma once

#include <opencv2/core.hpp>

#include <vector>

// How much of a whole photograph is written on, from 0 to 1.
double WrittenShare(const cv::Mat &photograph);

// Whether things are darker than what lies around them, and that is written on: so are logos and
// pictures on a page. A dark passport on a pale desk has no writing around it.
bool AreAmongWriting(const cv::Mat &photograph, const std::vector<cv::RotatedRect> &things);
