#pragma once

#include <opencv2/core.hpp>

#include <vector>

namespace pagecam
{

// A long, nearly horizontal edge on a book page: y = f(x) between two columns.
struct SRefCurve
{
    std::vector<double> vCoeffs; // as in geometry.h
    int iStartX = 0;
    int iEndX = 0;
    float fMidY = 0;        // f in the middle of the range
    int iKind = 0;          // 0 an edge, 1 a text line
    bool bUseInFit = false; // set by CDewarpImage::FilterCurves
};

using CurveGroup = std::vector<SRefCurve>; // the curves of one page

bool sort_curve(const SRefCurve &a, const SRefCurve &b);         // top to bottom
bool sort_curve_group(const CurveGroup &a, const CurveGroup &b); // left to right

// Where the curves cross the middle of their page.
std::vector<float> RowsInCentre(const CurveGroup &group);

// Whether the points reach into the top or bottom band of the page.
bool NearPageBoundary(std::vector<cv::Point> &points, cv::Rect page, float ratio);
// Keeps one point a column: the one nearest to the page's middle, of those on the mask.
void FilterEdgePixels(std::vector<cv::Point> &points, int centreRow, cv::Mat &mask);
// How far the curve's columns overlap with the group's: relative to the shorter length, and
// relative to the joint extent with the group's longest curve.
void CurveOverlapRate(CurveGroup &group, SRefCurve &curve, double &firstRate, double &secondRate);
// The shared area relative to the smaller rectangle.
float RectOverlap(cv::Rect &a, cv::Rect &b);

} // namespace pagecam
