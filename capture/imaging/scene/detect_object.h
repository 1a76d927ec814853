#pragma once

#include <opencv2/core.hpp>

// What the automatic capture asks about live frames. Keeps no state: any thread may make one for a
// call. Pictures are only read.
class CDetectObject
{
public:
    // A document covers more than that share of the picture, which may be a shrunk frame. Called
    // with 0.04 and the numbers of page_search.h.
    bool IsObjectInImage(cv::Mat picture, double minAreaRatio, double thresholdFactor,
                         int medianSize, int kernelSize);
    // At most that share of the pixels changed by more than the threshold in some channel. Called
    // with (0.05, 50). Pictures of different sizes, or empty ones, are never similar.
    bool IsTwoImageSimilar(cv::Mat &first, cv::Mat &second, float maxChangedRatio,
                           int differenceThreshold);
    // The largest bright region covers more than that percentage.
    bool IsPaperInImage(cv::Mat &picture, int minPercentage);
};
