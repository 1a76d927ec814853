#include "capture/imaging/cleaning/brightness_adjust.h"
#include "capture/imaging/cleaning/image_process.h"

#include <opencv2/imgproc.hpp>

#include <gtest/gtest.h>

#include <cmath>

namespace
{

cv::Mat Page(int paper = 220)
{
    return {1000, 800, CV_8UC3, cv::Scalar::all(paper)};
}

// Lines across the page, turned by that many degrees.
cv::Mat RuledPage(double degrees, bool isUpright)
{
    cv::Mat page = Page();
    const double angle = (degrees + (isUpright ? 90 : 0)) * CV_PI / 180;
    const cv::Point2d along(std::cos(angle) * 350, std::sin(angle) * 350);
    for (int i = -3; i <= 3; i++) {
        const cv::Point2d centre =
            cv::Point2d(400, 500) + cv::Point2d(-along.y, along.x) * (i * 0.2);
        cv::line(page, centre - along, centre + along, cv::Scalar::all(20), 3, cv::LINE_AA);
    }
    return page;
}

} // namespace

TEST(GrayStretch, MakesPaperWhiteAndLeavesTheSource)
{
    cv::Mat gray(600, 800, CV_8U, cv::Scalar(180)), result;
    gray(cv::Rect(300, 300, 40, 8)).setTo(60);
    const cv::Mat before = gray.clone();
    ASSERT_TRUE(CImageProcess().GrayStretchEx(gray, result, 200, 255, 90, ePageDocument));
    EXPECT_EQ(cv::norm(gray, before), 0);
    EXPECT_EQ(result.at<uchar>(100, 100), 255);
    EXPECT_NEAR(result.at<uchar>(303, 320), 60 * 265 / 180, 2);

    gray.setTo(80);
    EXPECT_FALSE(CImageProcess().GrayStretchEx(gray, result, 200, 255, 90, ePageDocument));
    EXPECT_EQ(result.data, gray.data) << "shares the source";
}

// Whatever the width: cells of the light measurement are rounded to whole pixels.
TEST(GrayStretch, KeepsInkOnNarrowPictures)
{
    for (int width : {30, 150, 250, 384, 580, 700}) {
        cv::Mat page(400, width, CV_8UC3, cv::Scalar::all(200)), result;
        page(cv::Rect(width / 2, 100, 4, 200)).setTo(cv::Scalar::all(60));
        ASSERT_TRUE(CImageProcess().GrayStretchEx(page, result, 200, 255, 90, ePageColor));
        EXPECT_EQ(result.at<cv::Vec3b>(50, 5)[1], 255) << width;
        EXPECT_LT(result.at<cv::Vec3b>(200, width / 2 + 1)[1], 100) << width;
    }
}

// On pink paper; a document's paper would be white otherwise.
TEST(GrayStretch, KeepsWhiteLettersVisible)
{
    cv::Mat page(900, 1200, CV_8UC3, cv::Scalar(200, 180, 235)), result;
    for (int y = 300; y < 900; y += 60)
        cv::putText(page, "the holder's name and date of birth in full", {100, y},
                    cv::FONT_HERSHEY_SIMPLEX, 1.2, cv::Scalar::all(40), 3);
    cv::putText(page, "REPUBLIC", {100, 150}, cv::FONT_HERSHEY_SIMPLEX, 2, cv::Scalar::all(238), 8);
    const cv::Rect title(90, 70, 600, 100);
    ASSERT_TRUE(CImageProcess().GrayStretchEx(page, result, 200, 255, 90, ePageDocument));
    std::vector<cv::Mat> channels;
    cv::split(result(title), channels);
    cv::Mat letters;
    cv::inRange(page(title), cv::Scalar::all(238), cv::Scalar::all(238), letters);
    EXPECT_GT(cv::mean(channels[1], letters)[0], cv::mean(channels[1], ~letters)[0] + 25);
}

TEST(Orientation, TellsTheSkewOfRulesInBothDirections)
{
    for (bool isUpright : {false, true}) {
        for (double degrees : {-8.0, -2.0, 0.0, 3.0, 12.0}) {
            const cv::Mat page = RuledPage(degrees, isUpright);
            float skew = 99;
            ASSERT_TRUE(CImageProcess().DetectOrient(page, skew));
            EXPECT_NEAR(skew, isUpright && degrees < 0 ? degrees + 180 : degrees, 0.5) << isUpright;
            const cv::Mat straight = CImageProcess().RectifyPos(page);
            EXPECT_EQ(straight.size(), page.size());
            ASSERT_TRUE(CImageProcess().DetectOrient(straight, skew));
            EXPECT_NEAR(std::remainder(skew, 180), 0, 0.5) << isUpright;
        }
    }
    EXPECT_TRUE(CImageProcess().RectifyPos(Page()).empty());
}

TEST(Resolution, ComesFromATargetOfKnownSize)
{
    cv::Mat target = Page(230);
    cv::rectangle(target, {200, 300, 400, 400}, cv::Scalar::all(20), cv::FILLED);
    float resolution = 0;
    ASSERT_TRUE(CImageProcess().EstimateImageDPI(target, 10, resolution, nullptr));
    EXPECT_NEAR(resolution, 400 / 3.937, 1.5);
    EXPECT_FALSE(CImageProcess().EstimateImageDPI(Page(), 10, resolution, nullptr));

    cv::Mat bar = Page(230);
    cv::rectangle(bar, {300, 0, 200, 1000}, cv::Scalar::all(20), cv::FILLED);
    cv::rotate(bar, bar, cv::ROTATE_90_CLOCKWISE);
    cv::rotate(bar, bar, cv::ROTATE_90_CLOCKWISE);
    cv::Mat wide = bar(cv::Rect(0, 200, 800, 600));
    ASSERT_TRUE(CImageProcess().EstimateImageDPIByRect(wide, resolution, 5, nullptr));
    EXPECT_NEAR(resolution, 200 / (5 * 0.3937), 2);
    EXPECT_FALSE(CImageProcess().EstimateImageDPIByRect(Page(), resolution, 5, nullptr));
}

TEST(Watermark, IsBlendedWhereItFits)
{
    const cv::Mat mark(60, 100, CV_8U, cv::Scalar(0));
    cv::Mat page = Page(200);
    ASSERT_TRUE(CImageProcess().AddWaterMark(page, mark, MARK_CENTER, 50, {}));
    EXPECT_EQ(page.at<cv::Vec3b>(470, 350), cv::Vec3b::all(100));
    EXPECT_EQ(page.at<cv::Vec3b>(469, 350), cv::Vec3b::all(200));
    ASSERT_TRUE(CImageProcess().AddWaterMark(page, mark, cv::Point(750, -30), 150, {}));
    EXPECT_EQ(page.at<cv::Vec3b>(0, 799), cv::Vec3b::all(0));
    EXPECT_FALSE(CImageProcess().AddWaterMark(page, mark, static_cast<EMarkPosition>(5), 50, {}));
    EXPECT_FALSE(CImageProcess().AddWaterMark(page, mark, MARK_CENTER, 50, cv::Mat(9, 9, CV_8U)));
}

TEST(Enhancement, BrightensPaperAndKeepsInk)
{
    cv::Mat page = Page(180), result;
    page(cv::Rect(100, 100, 60, 6)).setTo(cv::Scalar::all(40));
    ASSERT_TRUE(CImageProcess().ReduceShadows(page, result, 0));
    EXPECT_NEAR(result.at<cv::Vec3b>(500, 400)[1], 245, 2);
    EXPECT_NEAR(result.at<cv::Vec3b>(103, 130)[1], 40, 2);
    ASSERT_TRUE(CImageProcess().GrayStretch(page, result, 250));
    EXPECT_NEAR(result.at<cv::Vec3b>(500, 400)[1], 250, 2);
    ASSERT_TRUE(CImageProcess().ImageSharpen(page, result, 4, 0));
    EXPECT_EQ(cv::norm(result, page), 0);

    page(cv::Rect(300, 300, 60, 6)).setTo(cv::Scalar(40, 40, 200)); // red ink
    result = CImageProcess().EnhanceRedChannel(page, 0, 121);
    EXPECT_EQ(result.at<cv::Vec3b>(303, 330), cv::Vec3b::all(0));
    EXPECT_EQ(result.at<cv::Vec3b>(103, 130), cv::Vec3b::all(40));

    ASSERT_TRUE(CBrightnessAdjust().DocumentImage(page));
    EXPECT_GT(page.at<cv::Vec3b>(500, 400)[1], 240);
    cv::Mat flat = Page();
    EXPECT_TRUE(CBrightnessAdjust().DocumentImage(flat));
    EXPECT_EQ(cv::norm(flat, Page()), 0);
}

TEST(ScanChecks, FailWhatIsWrong)
{
    cv::Mat page = Page(), output;
    EXPECT_FALSE(CImageProcess().DetectCornerGray(page, 10, 100, 20, output));
    EXPECT_EQ(output.size(), page.size());
    page(cv::Rect(700, 0, 100, 130)).setTo(cv::Scalar::all(150));
    EXPECT_TRUE(CImageProcess().DetectCornerGray(page, 10, 100, 20, output));
    EXPECT_TRUE(CImageProcess().DetectClarity(page, 2, 100, 20, output, 2)) << "nothing to see";
    output.release();
    EXPECT_FALSE(CImageProcess().DetectCornerGray(page, 10, 900, 20, output));
    EXPECT_TRUE(output.empty());

    cv::Mat patches(300, 900, CV_8UC3);
    patches.colRange(0, 300).setTo(cv::Scalar(0, 0, 255));
    patches.colRange(300, 600).setTo(cv::Scalar(0, 255, 0));
    patches.colRange(600, 900).setTo(cv::Scalar(255, 0, 0));
    EXPECT_FALSE(CImageProcess().DetectColorAberration(patches, 5, output, nullptr));
    patches.colRange(300, 600).setTo(cv::Scalar(0, 255, 90));
    EXPECT_TRUE(CImageProcess().DetectColorAberration(patches, 5, output, nullptr));

    cv::Mat target = Page(20);
    cv::rectangle(target, {200, 300, 400, 400}, cv::Scalar::all(230), cv::FILLED);
    EXPECT_FALSE(CImageProcess().DetectDistortion(target, 0.9f, output));
    const std::vector<cv::Point> bent{{50, 100}, {750, 100}, {550, 700}, {50, 800}};
    target = Page(20);
    cv::fillConvexPoly(target, bent, cv::Scalar::all(230));
    EXPECT_TRUE(CImageProcess().DetectDistortion(target, 0.9f, output));
}
