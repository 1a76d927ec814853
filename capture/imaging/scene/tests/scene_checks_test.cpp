#include "capture/imaging/scene/detect_object.h"
#include "capture/imaging/scene/exposure_detect.h"
#include "capture/imaging/scene/hand_detect.h"

#include <opencv2/imgproc.hpp>

#include <gtest/gtest.h>

TEST(SameScene, AFewPixelsMayChangeALittle)
{
    cv::Mat first(100, 100, CV_8UC3, cv::Scalar(10, 10, 10));
    const struct
    {
        int changedRows, difference;
        bool isSimilar;
    } cases[] = {{0, 0, true}, {100, 50, true}, {5, 51, true}, {6, 51, false}};
    for (const auto &c : cases) {
        cv::Mat second = first.clone();
        cv::rectangle(second, {0, 0, 100, c.changedRows}, {10, 10, 10.0 + c.difference},
                      cv::FILLED);
        EXPECT_EQ(CDetectObject().IsTwoImageSimilar(first, second, 0.05f, 50), c.isSimilar)
            << c.changedRows << " rows by " << c.difference;
    }
    cv::Mat empty, gray(100, 100, CV_8U), small(50, 100, CV_8UC3);
    for (cv::Mat &other : std::vector<cv::Mat>{empty, gray, small})
        EXPECT_FALSE(CDetectObject().IsTwoImageSimilar(first, other, 1, 0));
    EXPECT_FALSE(CDetectObject().IsTwoImageSimilar(empty, empty, 1, 0));
}

TEST(Paper, IsALargeBrightRegion)
{
    cv::Mat picture = cv::Mat::zeros(100, 100, CV_8UC3);
    picture(cv::Rect(20, 20, 50, 50)).setTo(cv::Scalar::all(200));
    EXPECT_TRUE(CDetectObject().IsPaperInImage(picture, 20));
    EXPECT_FALSE(CDetectObject().IsPaperInImage(picture, 40));
    picture(cv::Rect(20, 20, 50, 50))
        .setTo(cv::Scalar::all(35)); // brighter than the rest, yet dark
    EXPECT_FALSE(CDetectObject().IsPaperInImage(picture, 20));
}

TEST(Hand, ReachesInFromOutside)
{
    const cv::Scalar skin(120, 150, 210);
    for (const auto &[x, expected] : {std::pair(0, 1), std::pair(30, 0), std::pair(60, 1)}) {
        cv::Mat picture(100, 100, CV_8UC3, cv::Scalar(90, 60, 20));
        picture(cv::Rect(x, 30, 40, 40)).setTo(skin);
        EXPECT_EQ(CHandDetect().DetectHand(picture, 400), expected) << x;
        EXPECT_EQ(CHandDetect().DetectHand(picture, 0.1f, 0.95f, 0.4f), expected) << x;
    }
    EXPECT_EQ(CHandDetect().DetectHand(cv::Mat(), 400), -1);
    EXPECT_EQ(CHandDetect().DetectHand(cv::Mat(9, 9, CV_8U), 0.1f, 0.9f, 0.4f), -1);
}

TEST(Exposure, IsWhatTheBrightestFifthReaches)
{
    const cv::Mat five = (cv::Mat_<uchar>(2, 5) << 0, 0, 0, 0, 0, 200, 210, 220, 230, 240);
    EXPECT_EQ(CExposureDetect().DetectExposure(five), 230);
    EXPECT_EQ(CExposureDetect().DetectExposure(five.colRange(1, 5)), 240);
    EXPECT_EQ(CExposureDetect().DetectExposure(cv::Mat::zeros(5, 5, CV_8U)), 0);
}
