#pragma once

#include <opencv2/core.hpp>

#include <vector>

// What a small trained network tells of a photograph, for the cells of a coarse map: how likely
// each belongs to the sheet that is meant, or to a paper over its edge, from 0 to 1.
struct PageViews
{
    cv::Mat sheet;
    cv::Mat atMost, atLeast; // when in doubt: what only some views tell, and what nearly all do
    cv::Mat overEdge;
};

// Of a picture (blue, green and red, or gray) of any size.
PageViews LookForPage(const cv::Mat &picture);

// The size of such a map's cells, in the picture's pixels.
cv::Point2d CellOf(cv::Size map, cv::Size picture);

// The outline of the largest thing on it.
std::vector<cv::Point2f> RegionOnMap(const cv::Mat &likeliness, cv::Point2d cell);
