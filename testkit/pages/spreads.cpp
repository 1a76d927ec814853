#include "testkit/pages/spreads.h"

#include "testkit/pages/book_spread.h"
#include "testkit/pages/print.h"
#include "testkit/pages/scenes.h"
#include "testkit/pages/sheets.h"

#include <opencv2/imgproc.hpp>

#include <algorithm>

namespace testkit
{

namespace
{

cv::Mat PrintText(Dice &dice, bool hasFrame)
{
    PrintOrder order;
    order.seed = dice.Seed();
    order.points = dice.Between(10, 13);
    order.hasPictures = dice.Chance(0.2);
    order.hasFrame = hasFrame;
    return PrintPage(order).picture;
}

SpreadSettings RandomBook(Dice &dice)
{
    SpreadSettings settings;
    settings.seed = dice.Seed();
    if (dice.Chance(0.4))
        settings.frame = {2592, 1944};
    settings.fill = dice.Between(0.68, 0.92);
    settings.curl = dice.Between(0.015, 0.09);
    settings.turn = dice.Between(-4, 4);
    settings.tilt = dice.Between(0, 0.04);
    settings.gutterShadow = dice.Between(0.3, 0.7);
    settings.shade = dice.Between(0.2, 0.6);
    settings.desk = dice.Count(20, 110);
    return settings;
}

} // namespace

const std::vector<std::string> &SpreadKinds()
{
    static const std::vector<std::string> kinds{"text", "photo", "bleed", "frame", "lamp"};
    return kinds;
}

Spread MakeSpread(const std::string &kind, unsigned seed, const PhotoBox &photos)
{
    Dice dice(seed * 2246822519u + 5);
    const SpreadSettings settings = RandomBook(dice);
    Spread spread;
    spread.left = PrintText(dice, kind == "frame");
    spread.right = PrintText(dice, kind == "frame");
    cv::Mat &other = dice.Chance(0.5) ? spread.left : spread.right;
    if (kind == "photo")
        other = DrawPhotoPage(photos, dice);
    if (kind == "bleed")
        other = photos.Take(a4Size, dice);
    spread.picture = PhotographSpread(spread.left, spread.right, settings);
    if (kind == "lamp") {
        cv::Mat scene;
        spread.picture.convertTo(scene, CV_32F);
        const double rim = dice.Between(2, 100);
        CastLampShadow(scene, dice.Between(0.3, 0.65), rim, dice);
        scene.convertTo(spread.picture, CV_8U);
    }
    return spread;
}

double Likeness(const cv::Mat &page, const cv::Mat &print)
{
    const auto coarse = [](const cv::Mat &picture) {
        cv::Mat gray, small;
        if (picture.channels() == 3)
            cv::cvtColor(picture, gray, cv::COLOR_BGR2GRAY);
        else
            gray = picture;
        cv::resize(gray, small, {96, 136}, 0, 0, cv::INTER_AREA);
        cv::Mat slow, detail;
        small.convertTo(detail, CV_32F);
        cv::blur(detail, slow, {41, 41}); // light doesn't count
        return cv::Mat(detail - slow);
    };
    const cv::Mat a = coarse(page), b = coarse(print);
    cv::Mat result; // lines may lie a little higher or lower
    cv::matchTemplate(a, b(cv::Rect(4, 4, 88, 128)), result, cv::TM_CCOEFF_NORMED);
    double best = 0;
    cv::minMaxLoc(result, nullptr, &best);
    return best;
}

} // namespace testkit
