#pragma once

#include <opencv2/core/types.hpp>

#include <vector>

namespace detect
{

enum FeatureType
{
    FEATURE_LBP = 1,
    FEATURE_HOG = 2
};

// The trees first to first + ntrees - 1 vote; a window whose sum lies below the threshold is out.
struct Stage
{
    int first = 0;
    int ntrees = 0;
    float threshold = 0;
};

struct DTree
{
    int nodeCount = 0;
};

// left and right: above 0 the next node of the tree, else minus the index of one of its leaves.
struct DTreeNode
{
    int featureIdx = 0;
    float threshold = 0;
    int left = 0;
    int right = 0;
};

// A boosted cascade of decision trees. Nodes and leaves lie one tree after another; a tree has one
// leaf more than nodes.
struct CascadeData
{
    bool isStumpBased = false; // every tree has a single node
    int stageType = 0;
    int featureType = 0;
    int ncategories = 0; // codes that a feature can take; 0 where it is a measure
    cv::Size origWinSize;
    std::vector<Stage> stages;
    std::vector<DTree> classifiers;
    std::vector<DTreeNode> nodes;
    std::vector<float> leaves;
    std::vector<int> subsets; // for each node one bit a code: set for those that go left

    // 32-bit words of one node's subset
    int SubsetSize() const { return ncategories / 32 + (ncategories % 32 != 0); }
};

} // namespace detect
