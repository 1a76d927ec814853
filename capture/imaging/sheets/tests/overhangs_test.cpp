#include "capture/imaging/basics/geometry.h"
#include "capture/imaging/sheets/photographed_sheets.h"

#include "testkit/pages/scenes.h"

#include <opencv2/imgproc.hpp>

#include <gtest/gtest.h>

using namespace testkit;

// Narrow receipts, some hardly darker than the desk, and papers of which the map shows a trace
// only.
TEST(Overhangs, PapersOverTheEdgeComeAlongWholeAndNoDesk)
{
    const PhotoBox photos;
    const std::pair<const char *, unsigned> cases[] = {
        {"receipt", 7011},  {"corner", 8005},     {"corner", 8006},     {"corner", 8092},
        {"corner", 660019}, {"pale-desk", 50201}, {"pale-desk", 50319}, {"pale-desk", 660013}};
    for (const auto &[kind, seed] : cases) {
        SCOPED_TRACE(kind + std::to_string(seed));
        const Scene scene = MakeScene(kind, seed, photos);
        const std::vector<SheetGroup> groups =
            FindSheetGroups(scene.picture, 0.2f, PageMap(scene.picture), SideBySide::AreOne);
        ASSERT_FALSE(groups.empty());
        std::vector<cv::Point2f> found(4), all;
        MinAreaRect(groups.front().corners).points(found.data());
        for (const std::vector<cv::Point2f> &sheet : scene.sheets) {
            EXPECT_GT(CommonArea(found, sheet), 0.97 * cv::contourArea(sheet));
            all.insert(all.end(), sheet.begin(), sheet.end());
        }
        EXPECT_LT(cv::contourArea(found), 1.05 * MinAreaRect(all).size.area());
    }
}
