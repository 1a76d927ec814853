#include "face/detect/cascadex/cascade_file.h"

#include "face/detect/shared/word_reader.h"

#include <algorithm>
#include <cstdint>

using detect::CascadeData;
using detect::DTree;
using detect::DTreeNode;
using detect::Stage;
using detect::WordReader;

namespace
{

void ReadData(WordReader &reader, CascadeData &data)
{
    data.isStumpBased = reader.Int() != 0;
    data.stageType = reader.Int();
    data.featureType = reader.Int();
    data.ncategories = reader.Int();
    data.origWinSize.width = reader.Int();
    data.origWinSize.height = reader.Int();
    // Braces read their words from left to right.
    reader.List(data.stages, 3, [&] { return Stage{reader.Int(), reader.Int(), reader.Float()}; });
    reader.List(data.classifiers, 1, [&] { return DTree{reader.Int()}; });
    reader.List(data.nodes, 4, [&] {
        return DTreeNode{reader.Int(), reader.Float(), reader.Int(), reader.Int()};
    });
    reader.List(data.leaves, 1, [&] { return reader.Float(); });
    reader.List(data.subsets, 1, [&] { return reader.Int(); });
}

void ReadFeatures(WordReader &reader, int featureType, std::vector<CascadeFeature> &features)
{
    const auto readCell = [&reader] {
        const int x = reader.Int();
        const int y = reader.Int();
        const int width = reader.Int();
        return cv::Rect(x, y, width, reader.Int());
    };
    if (featureType == detect::FEATURE_LBP)
        reader.List(features, 4, [&] { return CascadeFeature{readCell()}; });
    if (featureType == detect::FEATURE_HOG)
        reader.List(features, 5, [&] { return CascadeFeature{readCell(), reader.Int()}; });
}

bool IsWithin(int64_t value, size_t end)
{
    return value >= 0 && value < static_cast<int64_t>(end);
}

bool AreStagesSound(const CascadeData &data)
{
    return std::all_of(data.stages.begin(), data.stages.end(), [&data](const Stage &stage) {
        return stage.first >= 0 && stage.ntrees >= 0 &&
               int64_t(stage.first) + stage.ntrees <= int64_t(data.classifiers.size());
    });
}

// Children stand behind their parents, so that every way through a tree ends.
bool IsChildSound(int child, int parent, int nodeCount)
{
    return child > 0 ? child > parent && child < nodeCount : child >= -nodeCount;
}

bool AreTreesSound(const CascadeData &data)
{
    size_t node = 0;
    for (const DTree &tree : data.classifiers) {
        if (tree.nodeCount < 1 || static_cast<size_t>(tree.nodeCount) > data.nodes.size() - node ||
            (data.isStumpBased && tree.nodeCount != 1))
            return false;
        for (int i = 0; i < tree.nodeCount && !data.isStumpBased; i++)
            if (!IsChildSound(data.nodes[node + i].left, i, tree.nodeCount) ||
                !IsChildSound(data.nodes[node + i].right, i, tree.nodeCount))
                return false;
        node += tree.nodeCount;
    }
    return data.leaves.size() >= node + data.classifiers.size();
}

// A brightness pattern has 256 codes, and a node needs a bit for each.
bool AreSubsetsSound(const CascadeData &data)
{
    return data.featureType != detect::FEATURE_LBP ||
           (data.ncategories >= 256 &&
            data.subsets.size() / data.SubsetSize() >= data.nodes.size());
}

bool IsFeatureSound(const CascadeFeature &feature, const CascadeData &data)
{
    const int cells = data.featureType == detect::FEATURE_LBP ? 3 : 2;
    const cv::Rect &cell = feature.cell;
    return cell.x >= 0 && cell.y >= 0 && cell.width > 0 && cell.height > 0 &&
           cell.x + int64_t(cell.width) * cells <= data.origWinSize.width &&
           cell.y + int64_t(cell.height) * cells <= data.origWinSize.height &&
           IsWithin(feature.component, 4 * 9);
}

bool AreFeaturesSound(const CascadeFile &file)
{
    if (file.data.featureType != detect::FEATURE_LBP &&
        file.data.featureType != detect::FEATURE_HOG)
        return true;
    return std::all_of(file.features.begin(), file.features.end(),
                       [&](auto &feature) { return IsFeatureSound(feature, file.data); }) &&
           std::all_of(file.data.nodes.begin(), file.data.nodes.end(), [&](const DTreeNode &node) {
               return IsWithin(node.featureIdx, file.features.size());
           });
}

} // namespace

bool ReadCascadeFile(const std::string &path, CascadeFile &file)
{
    CascadeFile read;
    WordReader reader(path);
    ReadData(reader, read.data);
    ReadFeatures(reader, read.data.featureType, read.features);
    if (reader.Failed() || read.data.origWinSize.empty() || !AreStagesSound(read.data) ||
        !AreTreesSound(read.data) || !AreSubsetsSound(read.data) || !AreFeaturesSound(read))
        return false;
    file = std::move(read);
    return true;
}
