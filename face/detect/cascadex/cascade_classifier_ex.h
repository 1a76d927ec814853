#pragma once

#include "face/detect/cascadex/feature_evaluator_ex.h"
#include "face/detect/shared/pyramid_search.h"

#include <string>
#include <vector>

// Looks for objects with a cascade of decision trees over brightness patterns or gradients.
class CascadeClassifierEx
{
public:
    using DataEx = detect::CascadeData;

    // Reads a cascade whose file name contains ".bin". After a failure the classifier is empty. A
    // cascade with features of an unknown type is read, but finds nothing.
    bool load(const std::string &path);

    bool empty() const { return data.stages.empty(); }
    cv::Size getOriginalWindowSize() const { return data.origWinSize; }
    int getFeatureType() const { return data.featureType; }

    // Objects stay as they are when the classifier is empty. The flags mean nothing here.
    void detectMultiScale(const cv::Mat &image, std::vector<cv::Rect> &objects, double scaleFactor,
                          int minNeighbors, int flags, cv::Size minSize, cv::Size maxSize) const;
    // With outputRejectLevels also windows that fail one of the last three stages, with the number
    // of the stage where they ended and its sum.
    void detectMultiScale(const cv::Mat &image, std::vector<cv::Rect> &objects,
                          std::vector<int> &rejectLevels, std::vector<double> &levelWeights,
                          double scaleFactor, int minNeighbors, int flags, cv::Size minSize,
                          cv::Size maxSize, bool outputRejectLevels) const;

    // Appends what one size of the picture holds, without grouping. False, and nothing more, when
    // the classifier has nothing to look for or the picture is smaller than its window.
    bool detectSingleScale(const cv::Mat &shrunken, const detect::PyramidLevel &level,
                           std::vector<cv::Rect> &candidates, std::vector<int> &rejectLevels,
                           std::vector<double> &levelWeights, bool outputRejectLevels) const;

    // 1 when the window passes all stages, minus the number of the stage that it fails, -1 when it
    // doesn't fit into the picture, -2 for features of an unknown type. The weight is the last sum.
    int runAt(FeatureEvaluatorEx &evaluator, cv::Point corner, double &weight) const;

private:
    friend class CascadeClassifierInvokerEx;

    struct TreePlace
    {
        int node, leaf; // the tree's first ones
    };

    void Collect(const cv::Mat &gray, const std::vector<detect::PyramidLevel> &levels,
                 std::vector<cv::Rect> &objects, std::vector<int> &rejectLevels,
                 std::vector<double> &levelWeights, bool outputRejectLevels) const;
    int Evaluate(const FeatureEvaluatorEx &evaluator, double &weight) const;
    float LeafOf(int tree, const FeatureEvaluatorEx &evaluator) const;
    bool GoesLeft(int node, const FeatureEvaluatorEx &evaluator) const;

    DataEx data;
    std::vector<TreePlace> m_trees;
    std::unique_ptr<FeatureEvaluatorEx> featureEvaluator;
};
