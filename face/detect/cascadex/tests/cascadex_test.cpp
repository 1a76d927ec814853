#include "face/detect/cascadex/cascadex.h"

#include "face/detect/cascadex/cascade_classifier_ex.h"
#include "face/detect/cascadex/tests/cascade_writer.h"
#include "face/detect/testpictures/group_photograph.h"

#include <opencv2/imgproc.hpp>
#include <opencv2/objdetect.hpp>

#include <gmock/gmock.h>

#include <cmath>
#include <filesystem>
#include <random>

using testing::UnorderedElementsAreArray;

namespace
{

class CascadeX : public testing::Test
{
protected:
    CascadeX() { std::filesystem::create_directory(m_folder); }
    ~CascadeX() override { std::filesystem::remove_all(m_folder); }

    std::string Write(const std::vector<int32_t> &words,
                      const std::string &name = "trees.bin") const
    {
        WriteWords(m_folder + name, words);
        return m_folder + name;
    }

    const std::string m_folder = testing::TempDir() + "cascadex" + std::to_string(getpid()) + "/";
};

std::vector<cv::Rect> Detect(const std::string &path, const cv::Mat &picture, int minNeighbors)
{
    std::vector<cv::Rect> objects;
    void *detector = CreateMDetObj(path.c_str());
    EXPECT_EQ(YvDetect(detector, picture, objects, 1.1, minNeighbors, 0, {}, {}), 0);
    ReleaseMDetObj(&detector);
    EXPECT_EQ(detector, nullptr);
    ReleaseMDetObj(&detector);
    return objects;
}

// One stage, one tree of three nodes: dark squares of 8 pixels with a light left or right neighbour
// of the same size, but not with both.
CascadeFile DarkBetweenOneLight()
{
    CascadeFile cascade;
    detect::CascadeData &data = cascade.data;
    data.featureType = detect::FEATURE_LBP;
    data.ncategories = 256;
    data.origWinSize = {24, 24};
    data.stages = {{0, 1, 0.5f}};
    data.classifiers = {{3}};
    // Node 0: is the right block lighter? Node 1, when it is: the left block too? Node 2: when not.
    data.nodes = {{0, 0, 1, 2}, {0, 0, 0, -1}, {0, 0, -2, -3}};
    data.leaves = {0, 1, 1, 0};
    data.subsets.assign(3 * 8, 0);
    for (int code = 0; code < 256; code++) {
        const bool right = code & 1 << 4, left = code & 1 << 0;
        data.subsets[code / 32] |= int(unsigned(right) << code % 32);
        data.subsets[8 + code / 32] |= int(unsigned(left) << code % 32);
        data.subsets[16 + code / 32] |= int(unsigned(left) << code % 32);
    }
    cascade.features = {{{0, 0, 8, 8}}};
    return cascade;
}

TEST_F(CascadeX, FindsTheSameWindowsAsTheLibraryOfTheSameCascade)
{
    const cv::Mat picture = testpictures::GroupPhotograph();
    cv::CascadeClassifier reference("/usr/share/opencv4/lbpcascades/lbpcascade_frontalface.xml");
    const std::string path = Write(CascadeWords(FaceCascade()));
    for (const int minNeighbors : {0, 3}) {
        std::vector<cv::Rect> expected;
        reference.detectMultiScale(picture, expected, 1.1, minNeighbors);
        EXPECT_THAT(Detect(path, picture, minNeighbors), UnorderedElementsAreArray(expected));
    }
    cv::Mat colour;
    cv::cvtColor(picture, colour, cv::COLOR_GRAY2BGR);
    EXPECT_THAT(Detect(path, colour, 3), UnorderedElementsAreArray(Detect(path, picture, 3)));
}

TEST_F(CascadeX, SearchesSizesOneByOneToo)
{
    const cv::Mat picture = testpictures::GroupPhotograph()({300, 300, 300, 200});
    CascadeClassifierEx classifier;
    std::vector<cv::Rect> together, oneByOne;
    std::vector<int> rejectLevels;
    std::vector<double> weights;
    EXPECT_FALSE(classifier.detectSingleScale(picture, {}, oneByOne, rejectLevels, weights, false));
    ASSERT_TRUE(classifier.load(Write(CascadeWords(FaceCascade()))));
    classifier.detectMultiScale(picture, together, 1.2, 0, 0, {}, {});
    for (const detect::PyramidLevel &level :
         detect::PyramidLevels(picture.size(), {24, 24}, {1.2, {}, {}})) {
        cv::Mat shrunken;
        cv::resize(picture, shrunken, level.picture, 0, 0, cv::INTER_LINEAR_EXACT);
        EXPECT_TRUE(
            classifier.detectSingleScale(shrunken, level, oneByOne, rejectLevels, weights, false));
    }
    EXPECT_GT(oneByOne.size(), 5u);
    EXPECT_EQ(oneByOne, together);

    // Also those that only the last stages refuse.
    classifier.detectMultiScale(picture, together, rejectLevels, weights, 1.2, 0, 0, {}, {}, true);
    EXPECT_GT(together.size(), oneByOne.size());
    ASSERT_EQ(rejectLevels.size(), together.size());
    const int stages = *std::max_element(rejectLevels.begin(), rejectLevels.end());
    EXPECT_EQ(std::count(rejectLevels.begin(), rejectLevels.end(), stages), long(oneByOne.size()));
    EXPECT_GT(*std::min_element(rejectLevels.begin(), rejectLevels.end()), stages - 4);
}

TEST_F(CascadeX, WalksTreesOfSeveralNodes)
{
    const std::string path = Write(CascadeWords(DarkBetweenOneLight()));
    CascadeClassifierEx classifier;
    ASSERT_TRUE(classifier.load(path));
    for (const int lights : {0, 1, 2, 3}) {
        cv::Mat picture(24, 24, CV_8U, cv::Scalar(100));
        picture.colRange(0, 8) = lights & 1 ? 200 : 50;
        picture.colRange(16, 24) = lights & 2 ? 200 : 50;
        LBPEvaluatorEx evaluator({{{0, 0, 8, 8}}});
        ASSERT_TRUE(evaluator.setImage(picture, {24, 24}));
        double sum = -1;
        const bool expected = lights == 1 || lights == 2;
        EXPECT_EQ(classifier.runAt(evaluator, {0, 0}, sum), expected ? 1 : 0) << lights;
        EXPECT_EQ(sum, expected ? 1 : 0);
        EXPECT_EQ(classifier.runAt(evaluator, {1, 0}, sum), -1);
    }
}

TEST_F(CascadeX, MeasuresTheGradientsOfOneDirectionInOneCell)
{
    cv::Mat picture(40, 48, CV_8U);
    cv::RNG(7).fill(picture, cv::RNG::UNIFORM, 0, 256);
    const cv::Point window(3, 5);
    const cv::Rect cell(4, 6, 8, 8);
    const int component = 2 * 9 + 2; // the lower left cell, directions from 50 to 70 degrees

    double measured = 0, all = 0;
    for (int y = 0; y < 16; y++)
        for (int x = 0; x < 16; x++) {
            const cv::Point at = window + cell.tl() + cv::Point(x, y);
            const double dx = picture.at<uchar>(at.y, at.x + 1) - picture.at<uchar>(at.y, at.x - 1);
            const double dy = picture.at<uchar>(at.y + 1, at.x) - picture.at<uchar>(at.y - 1, at.x);
            const double degrees = std::fmod(std::atan2(dy, dx) * 180 / CV_PI + 360, 180);
            all += std::hypot(dx, dy);
            if (x < 8 && y >= 8 && degrees >= 50 && degrees < 70)
                measured += std::hypot(dx, dy);
        }

    HOGEvaluatorEx evaluator({{cell, component}});
    ASSERT_TRUE(evaluator.setImage(picture, {24, 24}));
    ASSERT_TRUE(evaluator.setWindow(window));
    EXPECT_NEAR(evaluator.calcOrd(0), measured / all, 0.002);
    EXPECT_FALSE(evaluator.setWindow({48 - 24 - 1, 0}));
}

TEST_F(CascadeX, FindsNothingWithWhatIsNoCascade)
{
    const std::vector<int32_t> words = CascadeWords(DarkBetweenOneLight());
    EXPECT_TRUE(CascadeClassifierEx().load(Write(words, "face.bin.bak")));
    for (const std::string &path : {Write(words, "face.xml"), m_folder + "missing.bin",
                                    Write({}, "empty.bin"), Write({1, 0, 1}, "short.bin")}) {
        void *detector = CreateMDetObj(path.c_str());
        ASSERT_NE(detector, nullptr);
        std::vector<cv::Rect> objects = {{1, 2, 3, 4}};
        EXPECT_EQ(YvDetect(detector, cv::Mat::zeros(99, 99, CV_8U), objects, 1.1, 0, 0, {}, {}), 0);
        EXPECT_EQ(objects.size(), 1u) << path;
        ReleaseMDetObj(&detector);
    }
    std::vector<cv::Rect> objects;
    EXPECT_EQ(YvDetect(nullptr, cv::Mat(), objects, 1.1, 0, 0, {}, {}), -1);
    EXPECT_EQ(CreateMDetObj(nullptr), nullptr);
}

TEST_F(CascadeX, RefusesCascadesThatWouldLeadOutside)
{
    const struct
    {
        const char *what;
        void (*damage)(CascadeFile &cascade);
    } cases[] = {
        {"a child before its parent", [](auto &c) { c.data.nodes[2].right = 1; }},
        {"a child that is its parent", [](auto &c) { c.data.nodes[1].left = 1; }},
        {"a child outside the tree", [](auto &c) { c.data.nodes[0].left = 3; }},
        {"a leaf outside the tree", [](auto &c) { c.data.nodes[0].left = -4; }},
        {"the lowest of all numbers", [](auto &c) { c.data.nodes[0].left = INT32_MIN; }},
        {"a missing leaf", [](auto &c) { c.data.leaves.pop_back(); }},
        {"a missing subset", [](auto &c) { c.data.subsets.resize(23); }},
        {"subsets of too few codes", [](auto &c) { c.data.ncategories = 224; }},
        {"an unknown feature", [](auto &c) { c.data.nodes[1].featureIdx = 1; }},
        {"a block outside the window", [](auto &c) { c.features[0].cell.x = 1; }},
        {"a block whose end overflows", [](auto &c) { c.features[0].cell.width = INT32_MAX; }},
        {"an empty block", [](auto &c) { c.features[0].cell.height = 0; }},
        {"a stage beyond the trees", [](auto &c) { c.data.stages[0].ntrees = 2; }},
        {"a stage that overflows",
         [](auto &c) {
             c.data.stages[0] = {INT32_MAX, INT32_MAX, 0};
         }},
        {"a tree beyond the nodes", [](auto &c) { c.data.classifiers[0].nodeCount = 4; }},
        {"an empty window", [](auto &c) { c.data.origWinSize.width = 0; }},
    };
    for (const auto &[what, damage] : cases) {
        CascadeFile cascade = DarkBetweenOneLight();
        damage(cascade);
        EXPECT_FALSE(ReadCascadeFile(Write(CascadeWords(cascade)), cascade)) << what;
    }
}

// Whatever a damaged file says, it is refused or works: the address sanitizer watches.
TEST_F(CascadeX, SurvivesDamagedFiles)
{
    CascadeFile gradients = DarkBetweenOneLight();
    gradients.data.featureType = detect::FEATURE_HOG;
    gradients.features = {{{0, 0, 12, 12}, 35}, {{4, 4, 3, 2}, 0}};
    const std::vector<int32_t> originals[] = {CascadeWords(DarkBetweenOneLight()),
                                              CascadeWords(gradients)};
    const cv::Mat picture = testpictures::GroupPhotograph()({500, 400, 40, 40});
    std::mt19937 random(1);
    int accepted = 0;
    for (int i = 0; i < 10000; i++) {
        std::vector<int32_t> words = originals[i % 2];
        for (unsigned changes = random() % 3 + 1; changes > 0; changes--) {
            const int32_t values[] = {
                0, 1, -1, int32_t(random() % 64), INT32_MAX, INT32_MIN, int32_t(random())};
            words[random() % words.size()] = values[random() % 7];
        }
        if (random() % 4 == 0)
            words.resize(random() % words.size());
        const std::string path = Write(words);
        accepted += CascadeClassifierEx().load(path);
        Detect(path, picture, 0);
    }
    EXPECT_GT(accepted, 1000);
    EXPECT_LT(accepted, 9000);
}

} // namespace
