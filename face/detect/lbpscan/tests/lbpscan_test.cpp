#include "face/detect/lbpscan/lbpscan.h"

#include "face/detect/testpictures/group_photograph.h"

#include <opencv2/imgproc.hpp>
#include <opencv2/objdetect.hpp>

#include <climits>
#include <gmock/gmock.h>

#include <algorithm>
#include <cmath>

using testing::ElementsAreArray;
using testing::UnorderedElementsAreArray;

namespace
{

class LbpScan : public testing::Test
{
protected:
    LbpScan() { EXPECT_EQ(YvFaceDetectFrontal_init(&m_handle), 0); }
    ~LbpScan() override { EXPECT_EQ(YvFaceDetectFrontal_release(&m_handle), 0); }

    std::vector<cv::Rect> Find(const cv::Mat &gray, int minNeighbors, int minSize, int parallel)
    {
        std::vector<cv::Rect> faces;
        EXPECT_EQ(YvFaceDetectFrontal_inner(&m_handle, faces, gray, 1.1f, minNeighbors, minSize, 0,
                                            parallel, 0, 0),
                  0);
        return faces;
    }

    // Through the result block, from a copy without padding.
    int Detect(const cv::Mat &picture, float scaleFactor = 1.1f, int minNeighbors = 3)
    {
        cv::Mat copy = picture.clone();
        return YvFaceDetectFrontal(&m_handle, &m_result,
                                   {copy.data, copy.cols, copy.rows, copy.channels()}, scaleFactor,
                                   minNeighbors, 30, 0, 1, 0, 0);
    }

    std::vector<cv::Rect> Result() const
    {
        std::vector<cv::Rect> faces;
        for (int i = 0; i < m_result->count; i++) {
            const auto &face = m_result->faces[i];
            faces.emplace_back(face.x, face.y, face.width, face.height);
        }
        return faces;
    }

    void *m_handle = nullptr;
    faceDetResult *m_result = nullptr;
};

bool IsWider(const cv::Rect &a, const cv::Rect &b)
{
    return a.width > b.width;
}

// The cascade is a published one, so another implementation has to find the very same windows.
TEST_F(LbpScan, FindsTheSameWindowsAsTheLibraryOfTheSameCascade)
{
    const cv::Mat picture = testpictures::GroupPhotograph();
    cv::CascadeClassifier reference("/usr/share/opencv4/lbpcascades/lbpcascade_frontalface.xml");
    for (const int minSize : {0, 45})
        for (const int minNeighbors : {0, 3}) {
            std::vector<cv::Rect> expected;
            reference.detectMultiScale(picture, expected, 1.1f, minNeighbors, 0,
                                       {minSize, minSize});
            const std::vector<cv::Rect> found = Find(picture, minNeighbors, minSize, 0);
            EXPECT_THAT(found, UnorderedElementsAreArray(expected));
            EXPECT_THAT(Find(picture, minNeighbors, minSize, 1), ElementsAreArray(found));
            EXPECT_TRUE(std::is_sorted(found.begin(), found.end(), IsWider));
        }
}

TEST_F(LbpScan, FindsTheFacesOfAGroup)
{
    const testpictures::Score score =
        testpictures::CompareWithGroup(Find(testpictures::GroupPhotograph(), 3, 20, 1));
    EXPECT_GE(score.found, 27);
    EXPECT_LE(score.others, 2);
}

TEST_F(LbpScan, TakesGrayAndColourPictures)
{
    const cv::Mat gray = testpictures::GroupPhotograph();
    cv::Mat colour, withAlpha;
    cv::cvtColor(gray, colour, cv::COLOR_GRAY2BGR);
    cv::cvtColor(gray, withAlpha, cv::COLOR_GRAY2BGRA);
    ASSERT_EQ(Detect(gray), 0);
    const std::vector<cv::Rect> faces = Result();
    EXPECT_THAT(faces, ElementsAreArray(Find(gray, 3, 30, 0)));
    ASSERT_EQ(Detect(colour), 0);
    EXPECT_THAT(Result(), ElementsAreArray(faces));
    ASSERT_EQ(Detect(withAlpha), 0);
    EXPECT_THAT(Result(), ElementsAreArray(faces));
    ASSERT_EQ(Detect(cv::Mat::zeros(200, 300, CV_8U)), 0);
    EXPECT_EQ(m_result->count, 0);
}

TEST_F(LbpScan, KeepsTheWidestWhenTheBlockIsFull)
{
    cv::Mat twice;
    cv::vconcat(testpictures::GroupPhotograph(), testpictures::GroupPhotograph(), twice);
    std::vector<cv::Rect> faces = Find(twice, 0, 30, 0);
    ASSERT_GT(faces.size(), size_t(LBPSCAN_MAX_FACES));
    faces.resize(LBPSCAN_MAX_FACES);
    ASSERT_EQ(Detect(twice, 1.1f, 0), 0);
    EXPECT_THAT(Result(), ElementsAreArray(faces));
}

TEST_F(LbpScan, RefusesWhatItCantSearch)
{
    cv::Mat picture(50, 50, CV_8UC4, cv::Scalar::all(0));
    const struct
    {
        YvfaceDetTraDataStruct image;
        float scaleFactor;
        int result;
    } cases[] = {
        {{nullptr, 50, 50, 1}, 1.1f, -1},      {{picture.data, 0, 50, 1}, 1.1f, -1},
        {{picture.data, 50, -1, 1}, 1.1f, -1}, {{picture.data, 50, 50, 0}, 1.1f, -1},
        {{picture.data, 50, 50, 2}, 1.1f, -2}, {{picture.data, 50, 50, 5}, 1.1f, -2},
        {{picture.data, 50, 50, 1}, 1.0f, -1}, {{picture.data, 50, 50, 1}, NAN, -1},
    };
    for (const auto &[image, scaleFactor, result] : cases)
        EXPECT_EQ(YvFaceDetectFrontal(&m_handle, &m_result, image, scaleFactor, 3, 0, 0, 0, 0, 0),
                  result)
            << image.width << 'x' << image.height << 'x' << image.channels << ' ' << scaleFactor;
    EXPECT_EQ(m_result, nullptr);

    void *none = nullptr;
    EXPECT_EQ(
        YvFaceDetectFrontal(&none, &m_result, {picture.data, 50, 50, 1}, 1.1f, 3, 0, 0, 0, 0, 0),
        -1);
    EXPECT_EQ(YvFaceDetectFrontal_release(&none), -1);
}

#ifndef __SANITIZE_ADDRESS__ // which ends the program instead
TEST_F(LbpScan, LetsNoExceptionReachProgramsInC)
{
    unsigned char pixel[3] = {};
    const YvfaceDetTraDataStruct huge = {pixel, INT_MAX, INT_MAX, 3}; // more than there is memory
    EXPECT_EQ(YvFaceDetectFrontal(&m_handle, &m_result, huge, 1.1f, 3, 0, 0, 0, 0, 0), -1);
}
#endif

} // namespace
