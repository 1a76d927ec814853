#include "face/detect/cascadex/tests/cascade_writer.h"

#include <opencv2/core.hpp>

#include <cstring>
#include <filesystem>
#include <fstream>

namespace
{

int32_t Bits(float value)
{
    int32_t bits;
    std::memcpy(&bits, &value, sizeof bits);
    return bits;
}

} // namespace

std::vector<int32_t> CascadeWords(const CascadeFile &cascade)
{
    const detect::CascadeData &data = cascade.data;
    std::vector<int32_t> words = {data.isStumpBased,      data.stageType,
                                  data.featureType,       data.ncategories,
                                  data.origWinSize.width, data.origWinSize.height};
    const auto add = [&words](std::initializer_list<int32_t> more) {
        words.insert(words.end(), more);
    };
    const auto addCount = [&add](const auto &list) { add({static_cast<int32_t>(list.size())}); };
    addCount(data.stages);
    for (const detect::Stage &stage : data.stages)
        add({stage.first, stage.ntrees, Bits(stage.threshold)});
    addCount(data.classifiers);
    for (const detect::DTree &tree : data.classifiers)
        add({tree.nodeCount});
    addCount(data.nodes);
    for (const detect::DTreeNode &node : data.nodes)
        add({node.featureIdx, Bits(node.threshold), node.left, node.right});
    addCount(data.leaves);
    for (const float leaf : data.leaves)
        add({Bits(leaf)});
    addCount(data.subsets);
    words.insert(words.end(), data.subsets.begin(), data.subsets.end());
    addCount(cascade.features);
    for (const CascadeFeature &feature : cascade.features) {
        add({feature.cell.x, feature.cell.y, feature.cell.width, feature.cell.height});
        if (data.featureType == detect::FEATURE_HOG)
            add({feature.component});
    }
    return words;
}

void WriteWords(const std::string &path, const std::vector<int32_t> &words)
{
    std::filesystem::remove(path); // writing over a file can wait for the disk
    std::ofstream(path, std::ios::binary)
        .write(reinterpret_cast<const char *>(words.data()),
               static_cast<std::streamsize>(words.size() * sizeof(int32_t)));
}

CascadeFile FaceCascade()
{
    const cv::FileStorage storage("/usr/share/opencv4/lbpcascades/lbpcascade_frontalface.xml",
                                  cv::FileStorage::READ);
    const cv::FileNode root = storage["cascade"];
    CascadeFile cascade;
    detect::CascadeData &data = cascade.data;
    data.isStumpBased = true;
    data.featureType = detect::FEATURE_LBP;
    data.ncategories = 256;
    data.origWinSize = {24, 24};
    for (const cv::FileNode &stage : root["stages"]) {
        const int first = static_cast<int>(data.nodes.size());
        for (const cv::FileNode &tree : stage["weakClassifiers"]) {
            std::vector<int> node;
            tree["internalNodes"] >> node;
            data.nodes.push_back({node[2], 0, 0, -1});
            data.subsets.insert(data.subsets.end(), node.begin() + 3, node.end());
            for (const cv::FileNode &leaf : tree["leafValues"])
                data.leaves.push_back(float(leaf));
        }
        data.stages.push_back({first, static_cast<int>(data.nodes.size()) - first,
                               float(stage["stageThreshold"]) - 1e-5f});
    }
    data.classifiers.assign(data.nodes.size(), {1});
    for (const cv::FileNode &feature : root["features"]) {
        std::vector<int> block;
        feature["rect"] >> block;
        cascade.features.push_back({{block[0], block[1], block[2], block[3]}});
    }
    return cascade;
}
