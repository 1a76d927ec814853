#pragma once

#include <opencv2/core.hpp>

// Makes pages black and white (paper 255, ink 0) and removes specks. Keeps no state: make one on
// the stack for each use.
class CBinarization
{
public:
    // White where a pixel is brighter than the weighted mean around it less the offset. Source and
    // destination may be the same matrix.
    void LocalThreshold(cv::Mat &source, int blockSize, int offset, cv::Mat &destination);

    // For photographed pages: tolerates shadows and leaves blank paper white. The source is only
    // read. Pages are made with (121, 10, 0.35).
    cv::Mat AdaptiveThreshold(cv::Mat source, int backgroundWindow, int contrastWindow,
                              double contrastFraction);

    // In place, on one-channel pictures; false and unchanged otherwise.
    bool RemoveNoise(cv::Mat &picture);                   // single black pixels
    bool RemoveNoise(cv::Mat &picture, int maxSpeckSize); // dark specks of fewer pixels than that
    // The speck around one dark pixel; marks in visited what it looked at.
    bool RemoveNoise(cv::Mat &picture, cv::Mat &visited, cv::Point &seed, int maxSpeckSize);

    // White where both the green and the red channel are.
    bool RGChannelThreshold(cv::Mat &source, int blockSize, int offset, cv::Mat &destination);
};
