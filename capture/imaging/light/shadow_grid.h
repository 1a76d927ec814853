#pragma once

#include "capture/imaging/light/page_cells.h"

#include <vector>

// How well the rim of a region looks like that of a shadow: wherever it runs, brightness changes by
// the same share and colours don't.
struct Credit
{
    float score = 0;
    int matching = 0, all = 0; // places along the rim
    int alongPrint = 0;        // others, where print ends on paper
    float paper = 0;           // places on either side of it whose paper says the same

    bool IsOnPaper() const;
    bool IsSound(float leastScore) const;
};

// A page's places in a coarse grid, and what changes between them. Depths are the logarithms of how
// much darker a shadow is. Regions hold 255 in the shadow.
class ShadowGrid
{
public:
    ShadowGrid(const PageCells &page, int columns);

    cv::Size Size() const { return m_size; }
    // Paper tells whether it lies in a shadow: its shades are the logarithms of how much of the
    // full light arrives there.
    void LearnFromPaper(const cv::Mat &shades, const cv::Mat &isPaper);
    // Of all regions that one whose rim has most credit.
    cv::Mat BestRegion(float depth) const;
    Credit CreditOf(const cv::Mat &region, float depth) const;
    // Parts whose own rim isn't credible lie on the other side.
    void DropParts(cv::Mat &region, float depth) const;
    // Measured where the rim matches the expected one.
    float DepthAlong(const cv::Mat &region, float expected) const;

private:
    // Two neighbours, and what changes from just before them to just behind.
    struct Pair
    {
        int from, to;
        float step;                     // of the brightness' logarithm
        float tint;                     // the greatest change of a colour, of 255
        float turn = 0;                 // from the page's sides: most print ends along them
        float rough = 0, colourful = 0; // how much of both changes all around
        bool isEdgeOfPrint = false;     // with paper beside it, whose step no shadow makes
    };
    void AddPairs(cv::Point way, const cv::Mat &logarithm, const cv::Mat &tint);
    void MeasureTurns(const cv::Mat &logarithm);
    void MeasureRoughness(const cv::Mat &logarithm);
    float PaperInShadow(int place, float depth) const;
    float PaperBeside(const cv::Mat &region, float depth) const;
    static float CostOfRim(const Pair &pair, float step, float depth);

    cv::Size m_size;
    std::vector<Pair> m_pairs;
    cv::Mat m_shades, m_isPaper; // empty where no paper is known
};
