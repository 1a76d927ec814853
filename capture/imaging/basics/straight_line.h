#pragma once

#include <opencv2/core.hpp>

#include <vector>

// A straight line along which a picture has edges, and where along it they are. Positions are
// pixels from the point nearest to the picture's origin.
class StraightLine
{
public:
    StraightLine(cv::Point2d normal, double distance) { Move(normal, distance); }

    cv::Point2d Normal() const { return m_normal; }
    double Distance() const { return m_distance; } // of the line from the origin
    double Angle() const { return m_angle; }       // of the normal, in degrees
    cv::Point2d Direction() const { return {-m_normal.y, m_normal.x}; }
    cv::Point2d At(double position) const { return m_normal * m_distance + Direction() * position; }
    double PositionOf(cv::Point2d point) const { return point.dot(Direction()); }
    cv::Point2d Cross(const StraightLine &other) const;

    // Where the line enters and leaves the picture.
    double First() const { return m_first; }
    double Last() const { return m_first + static_cast<double>(m_edge.size()) - 1; }

    double Length() const { return m_edge.empty() ? 0 : m_edge.back(); } // of all edge along it
    double Strength() const { return m_strength.empty() ? 0 : m_strength.back(); }
    // How many pixels of edge there are between two positions.
    double EdgeBetween(double from, double to) const { return SumBetween(m_edge, from, to); }
    // The same, where an edge counts the less the fainter it is.
    double StrengthBetween(double from, double to) const
    {
        return SumBetween(m_strength, from, to);
    }
    // How far the edge goes on beyond a position, up to where it ends.
    double EdgeBeyond(double position, bool ahead) const;
    // How much brighter the side that the normal points to is, by channel.
    cv::Vec3f StepBetween(double from, double to) const;

private:
    friend class LineFinder;
    void Move(cv::Point2d normal, double distance);
    void FollowOn();
    double SumBetween(const std::vector<float> &sums, double from, double to) const;

    cv::Point2d m_normal;
    double m_distance, m_angle;
    double m_first = 0;
    std::vector<float> m_edge, m_strength; // running sums over the positions
    std::vector<cv::Vec3f> m_step;         // likewise
    std::vector<float> m_ahead, m_behind;  // how far the edge goes on from each
};
