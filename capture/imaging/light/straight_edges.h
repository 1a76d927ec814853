#pragma once

#include <opencv2/core.hpp>

#include <vector>

// A place in a page's cells where brightness changes.
struct Edge
{
    cv::Point2f cell;
    float angle; // of the way to the light
};

struct Line
{
    float angle, place;
    cv::Point2f Across() const;
    float DistanceTo(const cv::Point2f &cell) const { return cell.dot(Across()) - place; }
};

// Print lies along the page, and shadows seldom do.
bool LiesAlongPage(float angle);

// The greatest difference of a channel.
float DifferenceOf(const cv::Vec3b &a, const cv::Vec3b &b);

cv::Mat Logarithm(const cv::Mat &brightness);

// Where the logarithm of the brightness changes, but not the colour.
std::vector<Edge> FindEdges(const cv::Mat &logarithm, const cv::Mat &tint);

// Lines that many edges lie on.
std::vector<Line> FindLines(const std::vector<Edge> &edges, cv::Size page);
std::vector<cv::Point2f> EdgesOn(const Line &line, const std::vector<Edge> &edges, float near);
Line Refine(Line line, const std::vector<Edge> &edges);
