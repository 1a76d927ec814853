// Writes the tables of a trained cascade as C++ source:
//     cascade-tables LBP CASCADE.xml SOURCE.cpp      a published one of brightness patterns
//     cascade-tables MBLBP CASCADE.bin SOURCE.cpp    one of train-cascade

#include "face/detect/lbpscan/tables.h"
#include "face/detect/panscan/mblbp_cascade.h"

#include <opencv2/core.hpp>

#include <cmath>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <stdexcept>
#include <vector>

namespace
{

template <typename Value>
void WriteTable(std::ostream &out, const char *declaration, const std::vector<Value> &values)
{
    out << "extern const " << declaration << " = {";
    for (size_t i = 0; i < values.size(); i++)
        out << (i % 12 ? " " : "\n    ") << values[i] << ',';
    out << "\n};\n";
}

template <typename Value>
void WriteValue(std::ostream &out, const char *declaration, Value value)
{
    out << "extern const " << declaration << " = " << value << ";\n";
}

std::vector<double> Numbers(const cv::FileNode &node)
{
    std::vector<double> numbers;
    node >> numbers;
    return numbers;
}

// The published form of a cascade whose trees have one node and look at brightness patterns.
struct PatternCascade
{
    int width = 0, height = 0;
    std::vector<int> firstTrees, treeCounts, nodeFeatures, subsets, wholeLeaves, blocks;
    std::vector<double> thresholds, leaves;

    explicit PatternCascade(const cv::FileNode &root);

private:
    void AddTree(const cv::FileNode &tree);
};

PatternCascade::PatternCascade(const cv::FileNode &root)
    : width(root["width"]), height(root["height"])
{
    if (std::string(root["stageType"]) != "BOOST" || std::string(root["featureType"]) != "LBP" ||
        int(root["featureParams"]["maxCatCount"]) != 256)
        throw std::runtime_error("not a boosted cascade of brightness patterns");
    for (const cv::FileNode &stage : root["stages"]) {
        firstTrees.push_back(static_cast<int>(nodeFeatures.size()));
        treeCounts.push_back(static_cast<int>(stage["weakClassifiers"].size()));
        // Sums that equal the threshold but for rounding have to pass.
        thresholds.push_back(double(stage["stageThreshold"]) - 1e-5);
        for (const cv::FileNode &tree : stage["weakClassifiers"])
            AddTree(tree);
    }
    for (const cv::FileNode &feature : root["features"])
        for (const double number : Numbers(feature["rect"]))
            blocks.push_back(static_cast<int>(number));
}

void PatternCascade::AddTree(const cv::FileNode &tree)
{
    // Left and right, the feature, and eight words of the subset that goes left.
    const std::vector<double> node = Numbers(tree["internalNodes"]);
    if (node.size() != 11)
        throw std::runtime_error("a tree has more than one node");
    nodeFeatures.push_back(static_cast<int>(node[2]));
    for (size_t i = 3; i < node.size(); i++)
        subsets.push_back(static_cast<int>(node[i]));
    for (const double leaf : Numbers(tree["leafValues"])) {
        leaves.push_back(leaf);
        wholeLeaves.push_back(static_cast<int>(std::lround(leaf * YvleafUnits)));
    }
}

void WritePatternCascade(const std::string &file, std::ostream &out)
{
    const cv::FileStorage storage(file, cv::FileStorage::READ);
    const PatternCascade cascade(storage["cascade"]);
    WriteValue(out, "int YvstageType", 0);
    WriteValue(out, "int YvfeatureTppe", 1);
    WriteValue(out, "int YvorigWinSize_w", cascade.width);
    WriteValue(out, "int YvorigWinSize_h", cascade.height);
    WriteValue(out, "int Yvncategories", 256);
    WriteValue(out, "unsigned char YvisStumpBased", 1);
    WriteValue(out, "int stages_count", cascade.firstTrees.size());
    WriteTable(out, "int Yvfirst_stages[]", cascade.firstTrees);
    WriteTable(out, "int Yvntress_stages[]", cascade.treeCounts);
    WriteTable(out, "double Yvthreashold_stages[]", cascade.thresholds);
    WriteValue(out, "int nodes_count", cascade.nodeFeatures.size());
    WriteTable(out, "int YvfeatureIdx_node[]", cascade.nodeFeatures);
    const auto writeAlike = [&](const char *declaration, int value) {
        WriteTable(out, declaration, std::vector<int>(cascade.nodeFeatures.size(), value));
    };
    writeAlike("int Yvthreshold_node[]", 0);
    writeAlike("int Yvleft_node[]", 0);
    writeAlike("int Yvright_node[]", -1);
    writeAlike("int Yvnodecount_classsifier[]", 1);
    WriteTable(out, "double Yvleaves[]", cascade.leaves);
    WriteTable(out, "int Yvleaves_int[]", cascade.wholeLeaves);
    WriteTable(out, "int Yvsubsets[]", cascade.subsets);
    WriteValue(out, "int features_count", cascade.blocks.size() / 4);
    WriteTable(out, "int Yvfeatures_LBP[][4]", cascade.blocks);
}

void WriteWeaks(std::ostream &out, const MBLBPStage &stage)
{
    for (int i = 0; i < stage.weakCount; i++) {
        const MBLBPWeak &weak = stage.weaks[i];
        out << "    {" << weak.x << ", " << weak.y << ", " << weak.cellWidth << ", "
            << weak.cellHeight << ", " << weak.rejectThreshold << ", {";
        for (const int score : weak.scores)
            out << score << ',';
        out << "}},\n";
    }
}

void WriteTrainedCascade(const std::string &file, std::ostream &out)
{
    MBLBPCascade_ *cascade = LoadMBLBPCascade(file);
    if (!cascade)
        throw std::runtime_error("not a trained cascade");
    const std::string name = std::filesystem::path(file).stem();
    out << "#include \"face/detect/panscan/mblbp_cascade.h\"\n\n";
    for (int i = 0; i < cascade->stageCount; i++) {
        out << "static const MBLBPWeak " << name << "_stage" << i << "_weaks[] = {\n";
        WriteWeaks(out, cascade->stages[i]);
        out << "};\n";
    }
    out << "static const MBLBPStage " << name << "_stages[] = {\n";
    for (int i = 0; i < cascade->stageCount; i++)
        out << "    {" << cascade->stages[i].weakCount << ", " << cascade->stages[i].threshold
            << ", " << name << "_stage" << i << "_weaks},\n";
    out << "};\nextern const MBLBPCascade_ " << name << "_cascade = {" << cascade->stageCount
        << ", " << cascade->windowWidth << ", " << cascade->windowHeight << ", " << name
        << "_stages};\n";
    ReleaseMBLBPCascade(&cascade);
}

} // namespace

int main(int argc, char **argv)
{
    const std::string kind = argc == 4 ? argv[1] : "";
    if (kind != "LBP" && kind != "MBLBP") {
        std::cerr << "cascade-tables LBP|MBLBP CASCADE SOURCE\n";
        return 2;
    }
    try {
        std::ofstream out(argv[3]);
        out.precision(17);
        out << "// Made by cascade-tables of " << std::filesystem::path(argv[2]).filename()
            << "\n\n";
        (kind == "LBP" ? WritePatternCascade : WriteTrainedCascade)(argv[2], out);
        if (!out.flush())
            throw std::runtime_error("the source can't be written");
    } catch (const std::exception &error) {
        std::cerr << argv[2] << ": " << error.what() << '\n';
        return 1;
    }
    return 0;
}
