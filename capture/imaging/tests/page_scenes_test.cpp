// The page is found and cut as it lies on the desk: simulated photographs with known corners.

#include "capture/imaging/cut_page.h"
#include "capture/imaging/detect_object.h"
#include "testkit/pages/photograph.h"
#include "testkit/pages/print.h"

#include <opencv2/imgproc.hpp>

#include <gtest/gtest.h>

#include <algorithm>
#include <numeric>
#include <random>

using namespace testkit;

namespace
{

constexpr double factor = 8.0;
constexpr int medianSize = 9, kernelSize = 3;
constexpr float scale = 0.2f, minAreaRatio = 0.005f;

bool FindPage(const cv::Mat &picture, cv::RotatedRect &page)
{
    return CCutPage().GetCutRect(picture, page, factor, medianSize, kernelSize, scale,
                                 minAreaRatio);
}

// Where the corners of the perspective cut lie in the photograph.
std::vector<cv::Point2f> PerspectiveCorners(const cv::Mat &picture, const cv::RotatedRect &page)
{
    cv::Size size;
    const cv::Mat transform = CCutPage().GetCutPerspectiveTransform(
        picture, page, size, factor, medianSize, kernelSize, 0, scale);
    const auto width = static_cast<float>(size.width), height = static_cast<float>(size.height);
    std::vector<cv::Point2f> corners{{0, 0}, {width, 0}, {width, height}, {0, height}};
    cv::perspectiveTransform(corners, corners, transform.inv());
    return corners;
}

struct Overlaps
{
    std::vector<double> rectangle;
    std::vector<double> perspective;

    void Add(const Photograph &photograph)
    {
        cv::RotatedRect page;
        if (!FindPage(photograph.picture, page)) {
            rectangle.push_back(0);
            perspective.push_back(0);
            return;
        }
        rectangle.push_back(OverlapRatio(CornersOf(page), photograph.corners));
        perspective.push_back(
            OverlapRatio(PerspectiveCorners(photograph.picture, page), photograph.corners));
    }

    static double Least(const std::vector<double> &ratios)
    {
        return *std::min_element(ratios.begin(), ratios.end());
    }

    void Print(const char *what) const
    {
        printf("%s: overlap %.4f to %.4f (rectangle), %.4f to %.4f (perspective)\n", what,
               Least(rectangle), *std::max_element(rectangle.begin(), rectangle.end()),
               Least(perspective), *std::max_element(perspective.begin(), perspective.end()));
        for (size_t i = 0; i < rectangle.size(); i++)
            printf("%.4f/%.4f ", rectangle[i], perspective[i]);
        printf("\n");
    }
};

View RandomView(unsigned seed)
{
    std::mt19937 random(seed);
    const auto between = [&random](double low, double high) {
        return std::uniform_real_distribution<double>(low, high)(random);
    };
    View view;
    view.seed = seed;
    view.turn = between(-40, 40);
    view.tilt = between(0, 8);
    view.tiltDirection = between(0, 360);
    view.deskTone = static_cast<int>(between(30, 190));
    view.filling = between(0.6, 0.92);
    view.shadow = seed % 3 == 0 ? 0.45 : 0;
    return view;
}

} // namespace

TEST(PageScenes, PagesAreFoundWhereTheyLie)
{
    Overlaps overlaps;
    for (unsigned seed = 1; seed <= 24; seed++) {
        PrintOrder order;
        order.seed = seed;
        order.language = seed % 2 ? Language::English : Language::Chinese;
        order.hasPictures = seed % 4 == 1;
        order.hasTable = order.hasFrame = seed % 4 == 2;
        order.maxLines = seed % 6 == 0 ? 0 : 1000;
        overlaps.Add(TakePhotograph(PrintPage(order).picture, RandomView(seed)));
    }
    overlaps.Print("24 pages");
    EXPECT_GE(Overlaps::Least(overlaps.rectangle), 0.95);
    EXPECT_GE(Overlaps::Least(overlaps.perspective), 0.985);
}

TEST(PageScenes, CardsAreFoundOnDarkAndLightDesks)
{
    Overlaps overlaps;
    for (int deskTone : {40, 90, 140, 190}) {
        for (double turn : {-30.0, -11.0, 0.0, 18.0, 30.0}) {
            View view;
            view.seed = static_cast<unsigned>(deskTone + turn);
            view.deskTone = deskTone;
            view.turn = turn;
            view.filling = 0.4;
            view.cornerRadius = 24;
            overlaps.Add(TakePhotograph(PrintCard(view.seed).picture, view));
        }
    }
    overlaps.Print("cards");
    EXPECT_GE(Overlaps::Least(overlaps.rectangle), 0.95);
}

TEST(PageScenes, NothingLiesOnAnEmptyDesk)
{
    for (int deskTone : {30, 90, 150, 220}) {
        View view;
        view.deskTone = deskTone;
        view.seed = static_cast<unsigned>(deskTone);
        EXPECT_FALSE(CDetectObject().IsObjectInImage(PhotographEmptyDesk(view), 0.04, factor,
                                                     medianSize, kernelSize))
            << deskTone;
    }
}
