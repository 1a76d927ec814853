#pragma once

#include "face/detect/shared/cascade_data.h"

#include <opencv2/core.hpp>

#include <memory>

namespace lbpscan
{

struct CascadeData : detect::CascadeData
{
    std::vector<int> leaves_int; // the leaves times YvleafUnits

    void Yvread(); // from the built-in tables
};

// The brightness patterns that the trees look at: places of their upper left blocks.
struct FeatureEvaluator
{
    std::vector<cv::Rect> features;

    bool Yvread(const int (*blocks)[4], int count); // replaces those that it has
};

// Looks for faces with a cascade of brightness patterns. Once filled it is only read, so that
// several threads may search with one classifier.
class CascadeClassifier
{
public:
    // Takes the built-in cascade; false when there is one already.
    bool Yvinit();
    bool empty() const { return m_data.stages.empty(); }

    std::vector<cv::Rect> detectMultiScale(const cv::Mat &gray, double scaleFactor,
                                           int minNeighbors, cv::Size minSize, cv::Size maxSize,
                                           bool parallel) const;

private:
    CascadeData m_data;
    FeatureEvaluator m_evaluator;
};

} // namespace lbpscan
