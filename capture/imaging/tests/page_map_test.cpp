#include "capture/imaging/page_map.h"

#include "testkit/pages/scenes.h"

#include <gtest/gtest.h>

#include <algorithm>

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
