#include "capture/imaging/sheets/page_map.h"

#include "testkit/pages/scenes.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <future>

using namespace testkit;

namespace
{

using Corners = std::array<cv::Point2f, 4>;

// The part of a sheet up to that share of its height.
Corners PartOf(const Corners &sheet, float share)
{
    return {sheet[0], sheet[1], sheet[1] + (sheet[2] - sheet[1]) * share,
            sheet[0] + (sheet[3] - sheet[0]) * share};
}

} // namespace

TEST(PageMap, TellsASheetFromItsPartsAndFromTheDesk)
{
    const PhotoBox photos;
    for (const std::string kind : {"band", "cover", "magazine"}) {
        const Scene scene = MakeScene(kind, 3, photos);
        ASSERT_EQ(scene.sheets.front().size(), 4u);
        Corners sheet;
        std::copy_n(scene.sheets.front().begin(), 4, sheet.begin());
        cv::Mat upright;
        cv::transpose(scene.picture, upright);
        Corners turned = sheet;
        for (cv::Point2f &corner : turned)
            std::swap(corner.x, corner.y);
        const PageMap map(scene.picture);
        EXPECT_GT(map.Agreement(sheet), 0.8) << kind;
        EXPECT_GT(PageMap(upright).Agreement(turned), 0.7) << kind;
        EXPECT_LT(map.Agreement(PartOf(sheet, 0.6f)), 0.7) << kind;
        EXPECT_LT(map.Agreement(PartOf(sheet, 1.6f)), 0.75) << kind;
    }
}

// Captures are worked on side by side.
TEST(PageMap, IsTheSameOnSeveralThreads)
{
    const PhotoBox photos;
    const cv::Mat pictures[] = {MakeScene("band", 1, photos).picture,
                                cv::Mat(900, 1200, CV_8UC3, cv::Scalar(40, 60, 90))};
    const double alone[] = {PageMap(pictures[0]).Share(), PageMap(pictures[1]).Share()};
    std::vector<std::future<int>> threads;
    for (int i = 0; i < 8; i++)
        threads.push_back(std::async(std::launch::async, [&, i] {
            int different = 0;
            for (int round = 0; round < 50; round++)
                different += PageMap(pictures[i % 2]).Share() != alone[i % 2];
            return different;
        }));
    for (std::future<int> &thread : threads)
        EXPECT_EQ(thread.get(), 0);
}
