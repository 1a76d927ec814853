#pragma once

#include <opencv2/core.hpp>

#include <vector>

// Black edges are cleaned near the picture's border only. Working on four strips instead of the
// whole picture makes the expensive steps several times cheaper.
class BorderStrips
{
public:
    // The strips are that deep at the sides and at top and bottom.
    BorderStrips(cv::Size picture, int sideDepth, int topDepth);

    // They don't overlap and leave out what is empty.
    const std::vector<cv::Rect> &Rects() const { return m_rects; }

    // Morphology with a round element, within the strips. Beyond the picture's border the mask has
    // the given surround.
    void Morph(cv::Mat &mask, int operation, int elementSize, int surround) const;

private:
    std::vector<cv::Rect> m_rects;
};

cv::Rect GrowWithin(const cv::Rect &rect, int margin, cv::Size picture);
