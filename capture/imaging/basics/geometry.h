#pragma once

#include <opencv2/core.hpp>

#include <vector>

// Geometry and polynomials that the imaging classes share. No function keeps state.

// One corner of a quadrilateral. The filler decides unit and range of the angle.
struct CornerFtu
{
    cv::Point2f ptCorner;
    float fAngle = 0; // polar angle about the centre of the corners
};

bool sort_by_angle(const CornerFtu &a, const CornerFtu &b);        // descending
bool sort_by_angle_ascend(const CornerFtu &a, const CornerFtu &b); // ascending

float Pt2PtDistance(cv::Point2f a, cv::Point2f b);

// The point turned about the rectangle's centre by the rectangle's angle.
cv::Point2f RotatePoint(cv::Point2f point, const cv::RotatedRect &rect);

// The smallest turned rectangle around the points, with its angle in (-90, 0]; an upright box is at
// 0. Always call this one: OpenCV's own convention changed between versions.
cv::RotatedRect MinAreaRect(cv::InputArray points);

// Top-left, top-right, bottom-right and bottom-left of the unturned rectangle, then turned and
// rounded.
std::vector<cv::Point> GetRotatedRectCorners(cv::RotatedRect rect);

// What two convex outlines have in common. OpenCV's own goes wrong where their sides coincide, as
// they do along a picture's border.
std::vector<cv::Point2f> CommonPart(const std::vector<cv::Point2f> &a,
                                    const std::vector<cv::Point2f> &b);
double CommonArea(const std::vector<cv::Point2f> &a, const std::vector<cv::Point2f> &b);
std::vector<cv::Point2f> FrameOf(cv::Size picture);

// Turns clockwise by a multiple of 90 degrees into a picture of its own; other angles give an empty
// one.
cv::Mat RotateImage(cv::Mat source, int angle);

// A polynomial is its list of coefficients: element i multiplies x to the power i.
double PolynomialFunction(const std::vector<double> &coefficients, double x);
double PolynomialDerivative(const std::vector<double> &coefficients, double x);

// Least squares. True when at most the given share of points are outliers; the coefficients are
// written in either case, except when there is too little to fit (degree below 1, fewer than 2
// points).
bool FitPolynomial(const std::vector<cv::Point2f> &points, std::vector<double> &coefficients,
                   int degree, float maxOutlierRatio);
bool FitPolynomial(const std::vector<cv::Point> &points, std::vector<double> &coefficients,
                   int degree, float maxOutlierRatio);

// Clamps the rectangle to a picture of the given size.
void NormalizeRect(cv::Rect &rect, int width, int height);

// 255 where a pixel is at least that saturated and that bright. Gray pictures leave the mask alone.
void DetectColorRegion(const cv::Mat &source, cv::Mat &mask, int minSaturation, int minValue);
