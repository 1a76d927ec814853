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

// text, photo, bleed, frame, lamp, cream, warm, cold, across, newspaper, map, letters, fur, round,
// band, thick.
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

// Along the upper and the lower edge, in places of 2 mm.
struct Margins
{
    int desk = 0; // seen where nothing is printed
    int gone = 0; // of what is printed from one side to the other
};
Margins CompareMargins(const cv::Mat &page, const cv::Mat &print);

// Cleaning changes the light on a page's pictures, and that evenly. By how many gray levels it
// changed the worst part of them otherwise.
double WorstMark(const cv::Mat &flattened, const cv::Mat &cleaned);

} // namespace testkit
