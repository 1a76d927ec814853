/*
 * Searches a group photograph and parts of it through YvFaceDetDL and, for a model in memory,
 * through MTCNN itself. The tests check how many faces are found, that rectangles stay within the
 * picture, how results join a list that isn't empty, and which codes answer bad arguments and
 * models.
 */
#include "face/cnn/network_record.h"
#include "face/detect/testpictures/group_photograph.h"
#include "face/detect/triscan/mtcnn.h"
#include "face/detect/triscan/yv_face_det_dl.h"
#include "testkit/temporary_folder.h"

#include <algorithm>
#include <cstring>
#include <fstream>
#include <gtest/gtest.h>
#include <iterator>
#include <opencv2/imgproc.hpp>

namespace
{

// Makes a detector and a picture of three channels anew for each test. The constructor can't use
// ASSERT, so a model that doesn't load is only noted there and the test goes on.
class DetectionTest : public testing::Test
{
protected:
    DetectionTest()
    {
        EXPECT_EQ(YvFaceDetDLCreate(FACE_MODELS "/model_detect.bin", detector), 0);
        cv::cvtColor(testpictures::GroupPhotograph(), group, cv::COLOR_GRAY2BGR);
    }
    ~DetectionTest() override { YvFaceDetDLRelease(detector); }

    std::vector<cv::Rect> Find(cv::Mat picture, int minSize, int parallel = 0)
    {
        std::vector<cv::Rect> faces;
        EXPECT_EQ(YvFaceDetDL(detector, faces, picture, 0.709f, minSize, 0, parallel, 0, 0), 0);
        return faces;
    }

    void *detector = nullptr;
    cv::Mat group;
};

// The networks of a model file as they stand in memory, where names are plain text.
std::string InMemory(const char *path)
{
    const ModelFile file = OpenModelFile(path);
    const ModelFile copy(std::tmpfile(), std::fclose);
    // Any result but kModelDone ends the loop, so the end of the file and a damaged network look
    // the same here.
    for (NetModel model; LoadModelBinary(file.get(), model) == kModelDone; ReleaseNetModel(model)) {
        const auto turn = [](char *name) { EncodeKey(name, uint8_t(strlen(name))); };
        turn(model.name);
        turn(model.inputName);
        for (int i = 0; i < model.layersNumber; ++i) {
            LayerModel &layer = model.layers[i];
            turn(layer.name);
            std::for_each(layer.tops, layer.tops + layer.topsNumber, turn);
            std::for_each(layer.bottoms, layer.bottoms + layer.bottomsNumber, turn);
        }
        EXPECT_EQ(WriteModelBinary(copy.get(), model), kModelDone);
    }
    // After the last write the position is the number of bytes; it has to be asked for before
    // rewind.
    std::string bytes(size_t(std::ftell(copy.get())), 0);
    std::rewind(copy.get());
    EXPECT_EQ(std::fread(bytes.data(), 1, bytes.size(), copy.get()), bytes.size());
    return bytes;
}

} // namespace

TEST_F(DetectionTest, FindsEveryFaceOfAGroup)
{
    const std::vector<cv::Rect> faces = Find(group, 20);
    const testpictures::Score score = testpictures::CompareWithGroup(faces);
    EXPECT_GE(score.found, 28);
    EXPECT_LE(score.others, 1);
    EXPECT_TRUE(
        std::is_sorted(faces.begin(), faces.end(),
                       [](const cv::Rect &a, const cv::Rect &b) { return a.area() > b.area(); }));
    EXPECT_EQ(Find(group, 20, 1), faces); // three threads find the same
}

TEST_F(DetectionTest, FacesAtTheBorderStayWithinThePicture)
{
    // Cut through the middle of faces on every side.
    for (const cv::Rect &face : testpictures::FacesOfGroup()) {
        // A face of 40 x 50 at (100, 80) gives a window from (110, 90): a quarter of its width and
        // a fifth of its height are cut off. The far edges can cut faces that lie 150 pixels on.
        const cv::Rect around(face.x + face.width / 4, face.y + face.height / 5, 150, 150);
        const cv::Mat picture = group(around & cv::Rect({}, group.size())).clone();
        for (const cv::Rect &found : Find(picture, 24)) {
            // The common part equals the rectangle only when this lies within the picture. An
            // empty one at the origin would pass too, hence the check of the area.
            EXPECT_EQ(found & cv::Rect({}, picture.size()), found);
            EXPECT_GT(found.area(), 0);
        }
    }
}

TEST_F(DetectionTest, RefusesWhatItCanNotSearch)
{
    // An entry put in beforehand shows at the end that neither the refusals nor a search without a
    // find touch the list.
    std::vector<cv::Rect> faces{{1, 2, 3, 4}};
    cv::Mat gray = testpictures::GroupPhotograph(), none,
            small(480, 640, CV_8UC3, cv::Scalar::all(9));
    const auto find = [&](void *handle, cv::Mat &picture, float factor, int minSize, int maxSize) {
        return YvFaceDetDL(handle, faces, picture, factor, minSize, maxSize, 0, 0, 0);
    };
    EXPECT_EQ(find(nullptr, small, 0.7f, 40, 0), -2);
    EXPECT_EQ(find(detector, none, 0.7f, 40, 0), -2);
    EXPECT_EQ(find(detector, gray, 0.7f, 40, 0), -2);
    EXPECT_EQ(find(detector, small, 0.7f, 500, 0), -2); // larger than the shorter side
    EXPECT_EQ(find(detector, small, 0.7f, 40, 39), -2);
    for (int minSize : {0, -5})
        EXPECT_EQ(find(detector, small, 0.7f, minSize, 0), -2);
    // NAN fails every comparison, so a check for factor <= 0 or factor >= 1 alone would let it
    // through.
    for (float factor : {0.0f, 1.0f, 1.5f, -0.5f, NAN})
        EXPECT_EQ(find(detector, small, factor, 40, 0), -2);
    // Each call above differs from this one in a single argument, so it was that argument that was
    // refused.
    EXPECT_EQ(find(detector, small, 0.7f, 40, 0), 0); // and finds nothing
    EXPECT_EQ(faces, std::vector<cv::Rect>({{1, 2, 3, 4}}));
}

TEST_F(DetectionTest, AppendsAndSortsTheWholeList)
{
    // The smallest entry stands before the largest; they end up last and first only when old and
    // new entries are sorted together.
    std::vector<cv::Rect> faces{{0, 0, 1, 1}, {0, 0, 900, 900}};
    ASSERT_EQ(YvFaceDetDL(detector, faces, group, 0.709f, 40, 0, 0, 0, 0), 0);
    EXPECT_GT(faces.size(), 10u);
    EXPECT_EQ(faces.front().width, 900);
    EXPECT_EQ(faces.back().width, 1);
}

TEST_F(DetectionTest, TakesItsModelFromMemoryToo)
{
    const std::string bytes = InMemory(FACE_MODELS "/model_detect.bin");
    const auto *const begin = reinterpret_cast<const unsigned char *>(bytes.data());
    const unsigned char *cursor = begin;
    MTCNN fromMemory(&cursor, begin + bytes.size());
    ASSERT_TRUE(fromMemory.IsComplete());
    EXPECT_EQ(cursor, begin);
    // One byte short, the last network can't be read, and a set without it isn't complete.
    EXPECT_FALSE(MTCNN(&cursor, begin + bytes.size() - 1).IsComplete());

    std::vector<cv::Rect> expected;
    ASSERT_EQ(YvFaceDetDL(detector, expected, group, 0.709f, 40, 0, 0, 0, 0), 0);
    std::vector<FaceInfo> faces;
    const float thresholds[] = {0.7f, 0.8f, 0.9f};
    fromMemory.Detect(group, faces, thresholds, 40, 0.709f, false);
    EXPECT_EQ(faces.size(), expected.size());
}

// The second network answers for one candidate, however many it is asked about.
TEST_F(DetectionTest, RefusesNetworksThatSkipCandidates)
{
    NetworkRecord second("second", {1, 3, 24, 24});
    second.Split("data", {"a", "b"});
    for (const auto &[input, output, size] : {std::tuple("a", "box", 4), {"b", "face", 2}}) {
        const std::string all = input + std::string("all"), one = input + std::string("one");
        // 3 * 24 * 24 = 1728 inputs; the weights can all be zero, since only the number of answers
        // matters.
        second.Product(input, all, size, std::vector<float>(size_t(size) * 1728),
                       std::vector<float>(size_t(size)));
        ReshapeModel &shape = second.Add(LayerType::Reshape, {all}, {one}).reshapeModel;
        shape.dim_count = 4;
        // Five candidates of 4 values become {1, 4, 5, 1}: the candidates move to an axis that
        // global pooling then reduces to one. So 4 values come out where ClassifyFace expects 20.
        std::copy_n(std::begin({1, size, -1, 1}), 4, shape.dim);
        second.Add(LayerType::Pooling, {one}, {output}).poolModel.global_pooling = true;
    }
    const TemporaryFolder folder;
    const std::string path = folder / "model.bin";
    {
        // Leaving the block closes the file, so its contents are written out before the detector
        // opens it.
        const ModelFile all = OpenModelFile(FACE_MODELS "/model_detect.bin");
        const ModelFile file(std::fopen(path.c_str(), "wb"), std::fclose);
        NetRecords first;
        ASSERT_TRUE(first.Read(all.get()));
        WriteModelBinary(file.get(), first.structure());
        WriteModelBinary(file.get(), first.weights());
        second.Write(file.get());
        second.Write(file.get());
    }
    void *bad = nullptr;
    // Loading works, for with the one candidate of the record the answers have the right size;
    // only the search, with more candidates, fails.
    ASSERT_EQ(YvFaceDetDLCreate(path.c_str(), bad), 0);
    std::vector<cv::Rect> faces;
    EXPECT_EQ(YvFaceDetDL(bad, faces, group, 0.709f, 40, 0, 0, 0, 0), -10);
    YvFaceDetDLRelease(bad);
}

TEST_F(DetectionTest, SaysWhenThereIsNoModel)
{
    void *none = nullptr;
    // The code is -2 when there is no file to open, and -10 when one opens but doesn't hold the
    // networks asked for.
    EXPECT_EQ(YvFaceDetDLCreate(nullptr, none), -2);
    EXPECT_EQ(YvFaceDetDLCreate("/no/such/file", none), -2);
    EXPECT_EQ(YvFaceDetDLCreate("/dev/null", none), -10);
    EXPECT_EQ(YvFaceDetDLCreate(FACE_MODELS "/model_feature192.bin", none), -10); // another network
    EXPECT_EQ(none, nullptr);
    YvFaceDetDLRelease(none);
    // The fixture's destructor releases once more, and then meets the null that is checked here.
    YvFaceDetDLRelease(detector);
    EXPECT_EQ(detector, nullptr);
}
