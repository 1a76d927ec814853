// Several workers use the library at once, each on its own picture.

#include "capture/imaging/cleaning/binarization.h"
#include "capture/imaging/cleaning/image_process.h"
#include "capture/imaging/pages/cut_page.h"
#include "testkit/pages/photograph.h"
#include "testkit/pages/print.h"

#include <gtest/gtest.h>

#include <future>

using namespace testkit;

namespace
{

cv::Mat Process(const cv::Mat &photograph)
{
    cv::Mat page, result;
    CCutPage().CutRectangularPage(photograph, page, 8.0, 9, 3, 0, 0.2f);
    CImageProcess().GrayStretchEx(page, result, 200, 255, 90, ePageDocument);
    CCutPage().PadBlackEdgeRegion(result, true, 0.01f, 21, ePageDocument);
    return CBinarization().AdaptiveThreshold(result, 121, 10, 0.35);
}

} // namespace

TEST(Threads, GiveTheSameAsOne)
{
    std::vector<cv::Mat> photographs, expected;
    for (unsigned i = 0; i < 8; i++) {
        View view;
        view.frame = {1632, 1224};
        view.seed = i;
        view.turn = 9.0 * i;
        PrintOrder order;
        order.seed = i;
        photographs.push_back(TakePhotograph(PrintPage(order).picture, view).picture);
        expected.push_back(Process(photographs.back()));
    }
    std::vector<std::future<cv::Mat>> results;
    for (const cv::Mat &photograph : photographs)
        results.push_back(std::async(std::launch::async, Process, photograph));
    for (size_t i = 0; i < results.size(); i++) {
        const cv::Mat result = results[i].get();
        ASSERT_EQ(result.size(), expected[i].size());
        EXPECT_EQ(cv::norm(result, expected[i], cv::NORM_INF), 0) << i;
    }
}
