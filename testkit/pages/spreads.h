#pragma once

#include "testkit/pages/photo_box.h"

#include <opencv2/core.hpp>

#include <string>
#include <vector>

namespace testkit
{

// An open book that is hard to flatten, and the flat prints of its pages.
struct Spread
{
    cv::Mat picture;
    cv::Mat left, right;
};

// text, photo, bleed, frame, lamp, cream, warm, cold, across, newspaper, map, letters.
const std::vector<std::string> &SpreadKinds();
Spread MakeSpread(const std::string &kind, unsigned seed, const PhotoBox &photos);

// How alike two pictures of a page are: 1 for the same print, about 0 for others.
double Likeness(const cv::Mat &page, const cv::Mat &print);

// What became of a print's tones on a cleaned picture of it.
struct Tones
{
    double paper = 255; // brightest channel of the bare paper
    double lost = 0;    // share of what is printed that became white
    double error = 0;   // mean difference in gray levels
};
Tones CompareTones(const cv::Mat &page, const cv::Mat &print);

} // namespace testkit
