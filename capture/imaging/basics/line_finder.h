#pragma once

#include "capture/imaging/basics/edge_map.h"
#include "capture/imaging/basics/straight_line.h"

#include <opencv2/core.hpp>
#include <opencv2/imgproc.hpp>

#include <vector>

// Finds lines in a picture (blue, green and red) that is small and free of writing, but for its
// hidden part.
class LineFinder
{
public:
    explicit LineFinder(const cv::Mat &picture, const cv::Rect &hidden = {})
        : m_picture(picture), m_edges(FindThinEdges(picture, hidden))
    {
        cv::dilate(m_edges.direction, m_isNearEdge, cv::Mat::ones(7, 7, CV_8U));
    }

    std::vector<StraightLine> Find(size_t atMost) const; // the strongest come first
    // The line moved exactly onto the strongest edges between two positions.
    StraightLine Refine(StraightLine line, double from, double to) const;

private:
    struct Edge
    {
        int position = 0;
        double offset = 0; // from the line
        double weight = 0; // 0 where there is none
    };

    bool Span(const StraightLine &line, int reach, int &first, int &last) const;
    bool FindEdge(const StraightLine &line, cv::Point2d at, int reach, int &offset) const;
    void Straighten(StraightLine &line, int reach) const;
    Edge StrongestEdge(const StraightLine &line, int position, int reach) const;
    void Measure(StraightLine &line) const;
    const cv::Vec3b &ColourAt(cv::Point2d point) const;

    static std::vector<Edge> DensestStretch(const std::vector<Edge> &edges);
    static void MoveOnto(StraightLine &line, const std::vector<Edge> &edges);

    const cv::Mat m_picture;
    const EdgeMap m_edges;
    cv::Mat m_isNearEdge; // within three pixels
};
