#pragma once

#include <opencv2/core.hpp>

#include <vector>

// One straight line: the points with x*cos(dTheta) + y*sin(dTheta) = dRho.
struct LineFtu
{
    cv::Vec4f vLine;      // unit direction (x, y) and a point (x, y) on the line
    cv::Vec4f vSegment;   // end points (x1, y1, x2, y2); all zero when no segment was measured
    double dTheta = 0;    // angle of the normal, in radians
    double dRho = 0;      // signed distance from the origin along the normal, in pixels
    double dStrength = 0; // scaled votes 0 to 255, or the length when a segment was measured
};

bool sort_by_line(const LineFtu &a, const LineFtu &b); // strongest first
LineFtu GetLineFtu(cv::Point2f a, cv::Point2f b);
// Parallel lines have no meaningful answer: their coordinates are not finite.
cv::Point2f IntersectPointOfLines(const LineFtu &a, const LineFtu &b);

// The strongest straight lines through the set pixels of an 8-bit picture, strongest first; below 1
// the maximum means all.
void DetectHoughLines(cv::Mat &edges, std::vector<LineFtu> &lines, int maxLines, int voteThreshold,
                      double rhoStep, double thetaStep, double minTheta, double maxTheta);

// As above, but measures on every line its longest segment of set pixels (gaps up to maxGap are
// closed), drops lines with shorter ones than minLength and orders by length.
void DetectHoughLines(cv::Mat &edges, std::vector<LineFtu> &lines, int maxLines, int voteThreshold,
                      double minLength, double maxGap, double rhoStep, double thetaStep,
                      double minTheta, double maxTheta);

// The longest segment of set pixels along a line; returns its length, 0 when there is none.
double GetLine(cv::Mat &picture, cv::Vec4i &segment, double maxGap, double theta, double rho);

// These read vLine, vSegment and the segment's length in dStrength.
cv::Point2f ProjectPointOnLine(LineFtu line, cv::Point2f point);
float DisPt2Line(cv::Vec4f line, cv::Point2f point);
// Whether two segments run beside each other for half of both their lengths; distance receives the
// mean distance of b's ends from a's line.
bool IsLinesOverlay(LineFtu &a, LineFtu &b, double &distance);
// Whether b begins beside a, or within a fifth of a's length before or behind it.
bool IsInLineRange(LineFtu &a, LineFtu &b);
