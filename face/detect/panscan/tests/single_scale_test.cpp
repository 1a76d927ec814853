#include "face/detect/panscan/my_resize.h"
#include "face/detect/panscan/single_scale.h"

#include <gmock/gmock.h>

#include <opencv2/imgproc.hpp>

#include <fstream>
#include <random>

namespace
{

GrayPlane PlaneOf(const cv::Mat &picture)
{
    return {picture.data, picture.cols, picture.rows, static_cast<int>(picture.step[0])};
}

cv::Mat Noise(int width, int height)
{
    cv::Mat picture(height, width, CV_8U);
    cv::RNG(3).fill(picture, cv::RNG::UNIFORM, 0, 256);
    cv::GaussianBlur(picture, picture, {5, 5}, 0);
    return picture;
}

// A cascade file of two stages with any patterns and scores.
std::vector<int32_t> AnyCascade()
{
    std::mt19937 random(5);
    std::vector<int32_t> words = {24, 24, 2};
    for (const int weaks : {3, 4}) {
        words.insert(words.end(), {weaks, -300});
        for (int i = 0; i < weaks; i++) {
            words.insert(words.end(), {int(random() % 10), int(random() % 10),
                                       int(random() % 4 + 1), int(random() % 4 + 1), -900});
            for (int bin = 0; bin < MBLBPBins; bin++)
                words.push_back(int(random() % 2001) - 1000);
        }
    }
    return words;
}

class CascadeFileTest : public testing::Test
{
protected:
    ~CascadeFileTest() override { std::remove(m_path.c_str()); }

    MBLBPCascade_ *Load(const std::vector<int32_t> &words) const
    {
        std::ofstream(m_path, std::ios::binary)
            .write(reinterpret_cast<const char *>(words.data()),
                   static_cast<std::streamsize>(words.size() * sizeof(int32_t)));
        return LoadMBLBPCascade(m_path);
    }

    const std::string m_path = testing::TempDir() + "cascade" + std::to_string(getpid()) + ".bin";
};

int BinByDefinition(const cv::Mat &picture, const cv::Point &window, const MBLBPWeak &weak)
{
    const auto mean = [&](int column, int row) {
        return cv::sum(picture({window.x + weak.x + column * weak.cellWidth,
                                window.y + weak.y + row * weak.cellHeight, weak.cellWidth,
                                weak.cellHeight}))[0];
    };
    const cv::Point clockwise[] = {{0, 0}, {1, 0}, {2, 0}, {2, 1}, {2, 2}, {1, 2}, {0, 2}, {0, 1}};
    int code = 0;
    for (const cv::Point &block : clockwise)
        code = 2 * code + (mean(block.x, block.y) >= mean(1, 1));
    return LBPMAP[code];
}

bool PassesByDefinition(const cv::Mat &picture, const cv::Point &window, const MBLBPStage &stage)
{
    int sum = 0;
    for (int i = 0; i < stage.weakCount; i++) {
        sum += stage.weaks[i].scores[BinByDefinition(picture, window, stage.weaks[i])];
        if (sum < stage.weaks[i].rejectThreshold)
            return false;
    }
    return sum >= stage.threshold;
}

TEST(PatternBins, FollowTheirDefinition)
{
    EXPECT_EQ(LBPMAP[0], 1);
    EXPECT_EQ(LBPMAP[1], 2);
    EXPECT_EQ(LBPMAP[5], 0);
    EXPECT_EQ(LBPMAP[129], 31); // the first and the last bit are neighbours
    EXPECT_EQ(LBPMAP[255], 58);
}

TEST_F(CascadeFileTest, WindowsPassAsDefined)
{
    MBLBPCascade_ *cascade = Load(AnyCascade());
    ASSERT_TRUE(cascade);
    const cv::Mat picture = Noise(67, 61);
    for (const int step : {1, 2}) {
        std::vector<cv::Point> expected;
        for (int y = 0; y < 61 - 24 - 1; y += step)
            for (int x = 0; x < 67 - 24 - 1; x += step) {
                if (!PassesByDefinition(picture, {x, y}, cascade->stages[0]))
                    x += step;
                else if (PassesByDefinition(picture, {x, y}, cascade->stages[1]))
                    expected.emplace_back(x, y);
            }
        ASSERT_GT(expected.size(), 20u);

        FaceRects hits, mirrored;
        MBLBPDetectSingleScale(PlaneOf(picture), cascade, createSize(step, step), {2048, 80, false},
                               &hits);
        MBLBPDetectSingleScale(PlaneOf(picture), cascade, createSize(step, step), {1024, -80, true},
                               &mirrored);
        ASSERT_EQ(hits.count, static_cast<int>(expected.size()));
        ASSERT_EQ(mirrored.count, hits.count);
        for (int i = 0; i < hits.count; i++) {
            const FaceRectEntry &hit = hits.entries[i];
            EXPECT_EQ(cv::Point(hit.x, hit.y), 2 * expected[i]);
            EXPECT_EQ(cv::Size(hit.width, hit.height), cv::Size(48, 48));
            EXPECT_EQ(hit.angle, 80);
            EXPECT_EQ(mirrored.entries[i].x, 67 - 24 - 1 - expected[i].x);
        }
    }
    ReleaseMBLBPCascade(&cascade);
}

TEST_F(CascadeFileTest, DamagedCascadesAreRefused)
{
    const std::vector<int32_t> good = AnyCascade();
    const auto isRefused = [this, &good](size_t word, int32_t value) {
        std::vector<int32_t> words = good;
        words[word] = value;
        return Load(words) == nullptr;
    };
    EXPECT_TRUE(isRefused(2, 3));         // more stages than there are
    EXPECT_TRUE(isRefused(2, INT32_MAX)); //
    EXPECT_TRUE(isRefused(3, -1));        // weak classifiers
    EXPECT_TRUE(isRefused(3, INT32_MAX)); //
    EXPECT_TRUE(isRefused(5, 24));        // a block outside the window
    EXPECT_TRUE(isRefused(7, INT32_MAX)); //
    EXPECT_TRUE(isRefused(7, 0));         // an empty one
    EXPECT_TRUE(isRefused(10, 32768));    // a score that sums could overflow with
    EXPECT_FALSE(Load({good.begin(), good.end() - 1}));
    EXPECT_FALSE(Load({}));
    EXPECT_FALSE(LoadMBLBPCascade("/missing"));
    MBLBPCascade_ *none = nullptr;
    ReleaseMBLBPCascade(&none);
    ReleaseMBLBPCascade(nullptr);
}

TEST(MyResize, InterpolatesBetweenPixelCentres)
{
    const cv::Mat picture = Noise(131, 97);
    for (const cv::Size size : {cv::Size(131, 97), cv::Size(119, 88), cv::Size(40, 29),
                                cv::Size(200, 150), cv::Size(1, 1)}) {
        cv::Mat expected, resized(size, CV_8U);
        cv::resize(picture, expected, size, 0, 0, cv::INTER_LINEAR);
        myResize(PlaneOf(picture), resized.data, size.width, size.height, size.width);
        EXPECT_LE(cv::norm(resized, expected, cv::NORM_INF), size == picture.size() ? 0 : 1)
            << size;
    }
}

} // namespace
