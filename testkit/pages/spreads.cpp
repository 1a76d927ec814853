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

cv::Mat PrintText(Dice &dice, const std::string &kind)
{
    PrintOrder order;
    order.seed = dice.Seed();
    order.points = dice.Between(10, 13);
    order.hasPictures = dice.Chance(0.2) && kind != "letters";
    order.hasFrame = kind == "frame";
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

// One picture over the fold.
void PrintAcross(cv::Mat &left, cv::Mat &right, const PhotoBox &photos, Dice &dice)
{
    const int height = dice.Count(500, 1200), width = left.cols;
    const cv::Rect band(0, dice.Count(0, left.rows - height), width, height);
    const cv::Mat photo = photos.Take({2 * width, height}, dice);
    photo.colRange(0, width).copyTo(left(band));
    photo.colRange(width, 2 * width).copyTo(right(band));
}

// The colour of the light, or of the paper: blue, green and red.
cv::Scalar Tint(const std::string &kind, Dice &dice)
{
    const double depth = dice.Between(0.5, 1);
    if (kind == "cream")
        return {1 - 0.35 * depth, 1 - 0.13 * depth, 1 - 0.03 * depth};
    if (kind == "warm")
        return {1 - 0.35 * depth, 1 - 0.16 * depth, 1};
    if (kind == "cold")
        return {1, 1 - 0.06 * depth, 1 - 0.22 * depth};
    return cv::Scalar::all(1);
}

} // namespace

const std::vector<std::string> &SpreadKinds()
{
    static const std::vector<std::string> kinds{"text",   "photo",     "bleed", "frame",
                                                "lamp",   "cream",     "warm",  "cold",
                                                "across", "newspaper", "map",   "letters"};
    return kinds;
}

Spread MakeSpread(const std::string &kind, unsigned seed, const PhotoBox &photos)
{
    Dice dice(seed * 2246822519u + 5);
    const SpreadSettings settings = RandomBook(dice);
    Spread spread;
    spread.left = PrintText(dice, kind);
    spread.right = PrintText(dice, kind);
    cv::Mat &other = dice.Chance(0.5) ? spread.left : spread.right;
    if (kind == "photo")
        other = DrawPhotoPage(photos, dice);
    if (kind == "bleed")
        other = photos.Take(a4Size, dice);
    if (kind == "newspaper")
        other = DrawNewspaper(photos, dice);
    if (kind == "across")
        PrintAcross(spread.left, spread.right, photos, dice);
    if (kind == "map") {
        const cv::Mat map = DrawMap({2 * a4Size.width, a4Size.height}, dice);
        spread.left = map.colRange(0, a4Size.width);
        spread.right = map.colRange(a4Size.width, map.cols);
    }
    spread.picture = PhotographSpread(spread.left, spread.right, settings);
    const cv::Scalar tint = Tint(kind, dice);
    if (tint != cv::Scalar::all(1))
        cv::multiply(spread.picture, tint, spread.picture);
    if (kind == "lamp" || kind == "letters") {
        cv::Mat scene;
        spread.picture.convertTo(scene, CV_32F);
        const double rim = dice.Between(2, 100), deepest = kind == "letters" ? 0.8 : 0.65;
        CastLampShadow(scene, dice.Between(0.3, deepest), rim, dice);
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

Tones CompareTones(const cv::Mat &page, const cv::Mat &print)
{
    // Flattened lines lie a little higher or lower than printed ones: compared are means over
    // some millimetres.
    const cv::Size coarse(104, 147), around(5, 5);
    cv::Mat smallPage, smallPrint, printed, seen, least, brightest;
    cv::resize(page, smallPage, coarse, 0, 0, cv::INTER_AREA);
    cv::resize(print, smallPrint, coarse, 0, 0, cv::INTER_AREA);
    cv::cvtColor(smallPrint, printed, cv::COLOR_BGR2GRAY);
    cv::cvtColor(smallPage, seen, cv::COLOR_BGR2GRAY);
    cv::erode(printed, least, cv::Mat::ones(around, CV_8U));
    cv::reduce(smallPage.reshape(1, coarse.area()), brightest, 1, cv::REDUCE_MAX);

    Tones tones;
    const cv::Mat bare = least > 240;
    if (cv::countNonZero(bare) > 150)
        tones.paper = cv::mean(brightest.reshape(1, coarse.height), bare)[0];
    cv::blur(printed, printed, around);
    cv::blur(seen, seen, around);
    const cv::Mat isPrinted = printed < 238;
    tones.lost = cv::countNonZero(isPrinted & (seen > 251)) /
                 std::max(1.0, static_cast<double>(cv::countNonZero(isPrinted)));
    cv::Mat difference;
    cv::absdiff(printed, seen, difference);
    tones.error = cv::mean(difference)[0];
    return tones;
}

} // namespace testkit
