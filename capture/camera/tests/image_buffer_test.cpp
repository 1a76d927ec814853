#include "capture/camera/device/image_buffer.h"

#include <gtest/gtest.h>
#include <opencv2/core.hpp>
#include <opencv2/imgcodecs.hpp>
#include <vector>

namespace
{

constexpr int kHeadroom = 262144;

ImageBuffer MakeYuyv(int width, int height, const std::vector<unsigned char> &bytes)
{
    ImageBuffer frame;
    frame.SaveData(bytes.data(), static_cast<int>(bytes.size()));
    frame.format = ImageBuffer::FORMAT_YUYV;
    frame.width = width;
    frame.height = height;
    return frame;
}

ImageBuffer MakeMjpeg(const cv::Mat &picture)
{
    std::vector<unsigned char> bytes;
    cv::imencode(".jpg", picture, bytes);
    ImageBuffer frame;
    frame.SaveData(bytes.data(), static_cast<int>(bytes.size()));
    frame.format = ImageBuffer::FORMAT_MJPEG;
    frame.width = picture.cols;
    frame.height = picture.rows;
    return frame;
}

// A bright page with soft noise on a dark desk, in a size that no reduction divides.
cv::Mat Desk(int type)
{
    cv::Mat picture(301, 405, type, cv::Scalar(40, 60, 90));
    picture({100, 80, 200, 150}).setTo(cv::Scalar(230, 235, 240));
    cv::Mat noise(picture.size(), type);
    cv::randu(noise, 0, 12);
    picture += noise;
    return picture;
}

} // namespace

TEST(DecodeForScreen, ShowsTheSamePictureInEverySize)
{
    const ImageBuffer frames[] = {
        MakeMjpeg(Desk(CV_8UC3)), MakeMjpeg(Desk(CV_8UC1)),
        MakeYuyv(404, 301, std::vector<unsigned char>(404 * 301 * 2, 99))};
    for (const ImageBuffer &frame : frames)
        for (int reduction : {1, 2, 4, 8}) {
            SCOPED_TRACE(testing::Message() << frame.format << " by " << reduction);
            const cv::Mat whole = DecodeFrame(frame);
            cv::Mat picture;
            ASSERT_EQ(whole.size(), DecodeForScreen(frame, reduction, picture));
            ASSERT_EQ(CV_8UC4, picture.type());
            EXPECT_NEAR(picture.cols, whole.cols / reduction, 1);
            EXPECT_NEAR(picture.rows, whole.rows / reduction, 1);
            const cv::Scalar expected = cv::mean(whole), colour = cv::mean(picture);
            for (int channel = 0; channel < 3; ++channel)
                EXPECT_NEAR(expected[channel], colour[channel], 1.5);
            EXPECT_NEAR(255, colour[3], 0.01);

            const unsigned char *memory = picture.data;
            DecodeForScreen(frame, reduction, picture);
            EXPECT_EQ(memory, picture.data) << "its memory serves again";
        }
}

TEST(DecodeForScreen, LeavesOutWhatTheCameraCutOff)
{
    ImageBuffer frame = MakeMjpeg(Desk(CV_8UC3));
    for (int share : {20, 60, 95}) {
        ImageBuffer part = frame;
        part.length = frame.length * share / 100;
        EXPECT_TRUE(DecodeFrame(part).empty()) << share;
        for (int reduction : {1, 2, 4, 8}) {
            cv::Mat picture;
            EXPECT_TRUE(DecodeForScreen(part, reduction, picture).empty())
                << share << " % by " << reduction;
        }
    }
}

TEST(ImageBuffer, GrowsOnlyWhenItMust)
{
    const std::vector<unsigned char> bytes(1000000, 7);
    ImageBuffer source;
    source.SaveData(bytes.data(), 1000000);

    ImageBuffer roomy;
    roomy.AllocateBuffer(2000000 - kHeadroom);
    const unsigned char *array = roomy.data;
    roomy = source;
    EXPECT_EQ(array, roomy.data);
    EXPECT_EQ(2000000, roomy.capacity);

    ImageBuffer exact;
    exact.AllocateBuffer(1000000 - kHeadroom);
    exact = source;
    EXPECT_EQ(1000000 + kHeadroom, exact.capacity);
    EXPECT_EQ(7, exact.data[999999]);

    ImageBuffer empty;
    empty = ImageBuffer();
    EXPECT_EQ(kHeadroom, empty.capacity);
    EXPECT_EQ(0, empty.length);
}

TEST(YUYV2Mat, ConvertsLikeStudioRangeVideo)
{
    struct Case
    {
        int y, u, v;
        cv::Vec3b colour;
    };
    const Case cases[] = {{81, 90, 240, {0, 0, 255}},
                          {145, 54, 34, {1, 255, 0}},
                          {41, 240, 110, {255, 0, 0}},
                          {16, 128, 128, {0, 0, 0}},
                          {235, 128, 128, {255, 255, 255}}};
    for (const Case &c : cases) {
        const std::vector<unsigned char> pair = {
            static_cast<unsigned char>(c.y), static_cast<unsigned char>(c.u),
            static_cast<unsigned char>(c.y), static_cast<unsigned char>(c.v)};
        const cv::Mat picture = YUYV2Mat(MakeYuyv(2, 1, pair));
        EXPECT_EQ(c.colour, picture.at<cv::Vec3b>(0, 0)) << c.y;
        EXPECT_EQ(c.colour, picture.at<cv::Vec3b>(0, 1)) << c.y;
    }
}

// Large pictures take a faster road, which must not change a single value.
TEST(YUYV2Mat, IsTheSameForEveryPixelOfAWidePicture)
{
    cv::RNG random(1);
    std::vector<unsigned char> bytes(1022 * 771 * 2);
    for (unsigned char &byte : bytes)
        byte = static_cast<unsigned char>(random.uniform(0, 256));
    const cv::Mat picture = YUYV2Mat(MakeYuyv(1022, 771, bytes));
    int different = 0;
    for (int i = 0; i < 1022 * 771; ++i) {
        const unsigned char *pair = &bytes[static_cast<size_t>(i / 2) * 4];
        const int c = 298 * bytes[static_cast<size_t>(i) * 2] - 4768;
        const int d = pair[1] - 128, e = pair[3] - 128;
        const auto clamp = [](int value) { return cv::saturate_cast<unsigned char>(value >> 8); };
        const cv::Vec3b expected(clamp(c + 516 * d + 128), clamp(c - 100 * d - 208 * e + 128),
                                 clamp(c + 409 * e + 128));
        different += picture.at<cv::Vec3b>(i / 1022, i % 1022) != expected;
    }
    EXPECT_EQ(0, different);
}

TEST(YUYV2Mat, RefusesWhatIsShorterThanItsSizePromises)
{
    EXPECT_TRUE(
        YUYV2Mat(MakeYuyv(640, 480, std::vector<unsigned char>(640 * 480 * 2 - 1))).empty());
    EXPECT_TRUE(YUYV2Mat(MakeYuyv(0, 480, {1, 2, 3, 4})).empty());
    EXPECT_TRUE(YUYV2Mat(MakeYuyv(-2, -2, {1, 2, 3, 4, 5, 6, 7, 8})).empty());
    EXPECT_TRUE(YUYV2Mat(ImageBuffer()).empty());
}
