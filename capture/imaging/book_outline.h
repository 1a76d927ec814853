#pragma once

#include "capture/imaging/reference_curves.h"

#include <opencv2/core.hpp>

#include <vector>

namespace pagecam
{

// An open book as it stands out from the desk, whatever is printed on its pages and wherever a
// shadow lies.
struct BookOutline
{
    cv::Mat mask; // of the picture shrunk by the scale; empty when nothing stands out
    float scale = 0.2f;

    std::vector<cv::Point> contour; // in the shrunk picture
};

BookOutline FindBookOutline(const cv::Mat &picture);

// The column of the gutter: a narrow valley of light that many rows of the book have, or else where
// a photograph ends and the other page begins. -1 when there is neither. The supposed one stands
// when nearly as much speaks for it.
int FindGutter(const cv::Mat &picture, cv::Rect book, int supposed = -1);

// Whether nothing but desk lies to the left and the right of a page: it is no half of a spread.
bool IsDeskBeside(const cv::Mat &picture, cv::Rect page);

// The edges of one page.
struct PageRims
{
    SRefCurve upper, lower;
};
std::vector<PageRims> FindPageRims(const BookOutline &book, int gutter);

// How far a curve leaves the way that lines of text take between the rims of its page, as a share
// of the page's height. Lines in photographs and rims of shadows do.
double StrayOf(const SRefCurve &curve, const std::vector<PageRims> &pages);

} // namespace pagecam
