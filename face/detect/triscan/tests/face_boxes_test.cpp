#include "face/detect/triscan/face_boxes.h"

#include "face/detect/triscan/stage1.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

using testing::ElementsAre;
using testing::FloatNear;
using testing::Pointwise;

namespace
{

FaceInfo Box(float x1, float y1, float x2, float y2, float score)
{
    FaceInfo box;
    box.bbox = {x1, y1, x2, y2, score};
    return box;
}

std::vector<float> Scores(const std::vector<FaceInfo> &boxes)
{
    std::vector<float> scores;
    for (const FaceInfo &box : boxes)
        scores.push_back(box.bbox.score);
    return scores;
}

} // namespace

TEST(FaceBoxesTest, SuppressesWhatOverlapsABetterBox)
{
    // Two boxes of 10 x 10 pixels that share half: a third of their union, half of the smaller.
    const std::vector<FaceInfo> boxes{Box(0, 0, 9, 9, 0.8f), Box(5, 0, 14, 9, 0.9f),
                                      Box(50, 50, 59, 59, 0.7f)};
    EXPECT_FLOAT_EQ(IoUofTwoSameImages({0, 0, 10, 10, 1}, {5, 0, 15, 10, 1}), 1 / 3.0f);
    EXPECT_EQ(IoUofTwoSameImages(boxes[0].bbox, boxes[2].bbox), 0);
    const auto keep = [&boxes](float threshold, char type) {
        std::vector<FaceInfo> copy = boxes;
        return Scores(NonMaximumSuppression(copy, threshold, type));
    };
    EXPECT_THAT(keep(0.32f, 'u'), ElementsAre(0.9f, 0.7f));
    EXPECT_THAT(keep(1 / 3.0f, 'u'), ElementsAre(0.9f, 0.8f, 0.7f)); // just as much is allowed
    EXPECT_THAT(keep(0.49f, 'm'), ElementsAre(0.9f, 0.7f));
    EXPECT_THAT(keep(0.5f, 'm'), ElementsAre(0.9f, 0.8f, 0.7f));

    std::vector<FaceInfo> soft = boxes;
    EXPECT_THAT(Scores(SoftNonMaximumSuppression(soft, 0.3f, 'u', 'l')),
                Pointwise(FloatNear(1e-5f), {0.9f, 0.8f * 2 / 3, 0.7f}));
    soft = boxes;
    EXPECT_THAT(Scores(SoftNonMaximumSuppression(soft, 0.3f, 'm', 'g')), ElementsAre(0.9f, 0.7f));
}

TEST(FaceBoxesTest, SquaresKeepTheMiddle)
{
    std::vector<FaceInfo> boxes{Box(10, 20, 20, 50, 1)};
    Bbox2Square(boxes);
    const FaceRect &square = boxes[0].bbox;
    EXPECT_THAT(std::vector<float>({square.x1, square.y1, square.x2, square.y2}),
                ElementsAre(0, 20, 30, 50));
}

TEST(FaceBoxesTest, ScalesOfThePyramid)
{
    EXPECT_THAT(PyramidScales({100, 300}, 20, 0.709f),
                Pointwise(FloatNear(1e-4f), {0.4254f, 0.3016f, 0.2138f, 0.1516f}));
    EXPECT_THAT(PyramidScales({100, 100}, 78, 0.709f), testing::IsEmpty());
    EXPECT_THAT(GroupScales(3), ElementsAre(ElementsAre(0), ElementsAre(1, 2), ElementsAre()));
    EXPECT_THAT(GroupScales(9),
                ElementsAre(ElementsAre(0, 1), ElementsAre(2, 3, 4, 5), ElementsAre(6, 7, 8)));
}
