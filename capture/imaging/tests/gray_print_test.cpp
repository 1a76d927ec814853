// Printed gray stays, and what is written on it can be read; gray that the light makes goes.

#include "capture/imaging/basics/picture_tools.h"
#include "capture/imaging/cleaning/binarization.h"
#include "capture/imaging/cleaning/image_process.h"
#include "capture/imaging/cleaning/marker_ink.h"
#include "capture/imaging/light/lit_sheet.h"
#include "testkit/pages/print.h"

#include <opencv2/imgproc.hpp>

#include <gtest/gtest.h>

namespace
{

const cv::Mat &Letter()
{
    static const cv::Mat picture = testkit::PrintPage({}).picture;
    return picture;
}

cv::Mat White(cv::Size size = Letter().size())
{
    return cv::Mat(size, CV_8UC3, cv::Scalar::all(255));
}

cv::Mat Times(const cv::Mat &print, const cv::Mat &ground)
{
    cv::Mat page;
    cv::multiply(print, ground, page, 1.0 / 255);
    return page;
}

cv::Mat Photographed(const cv::Mat &print)
{
    cv::Mat page, noise(print.size(), CV_16SC3);
    cv::GaussianBlur(print * 0.85, page, {}, 0.8);
    cv::RNG(5).fill(noise, cv::RNG::NORMAL, 0, 2);
    cv::add(page, noise, page, cv::noArray(), CV_8U);
    return page;
}

cv::Mat Green(const cv::Mat &picture)
{
    cv::Mat green;
    cv::extractChannel(picture, green, 1);
    return green;
}

cv::Mat Cleaned(const cv::Mat &print)
{
    cv::Mat page = Photographed(print), result;
    EXPECT_TRUE(CImageProcess().GrayStretchEx(page, result, 200, 255, 90, ePageDocument));
    return Green(result);
}

cv::Mat Ink(const cv::Mat &print)
{
    cv::Mat binary = CBinarization().AdaptiveThreshold(Photographed(print), 121, 10, 0.35);
    CBinarization().RemoveNoise(binary, 5);
    return binary == 0;
}

double Share(const cv::Mat &part, const cv::Mat &all)
{
    return cv::countNonZero(part & all) / static_cast<double>(cv::countNonZero(all));
}

cv::Mat Widened(const cv::Mat &mask)
{
    cv::Mat wide;
    cv::dilate(mask, wide, cv::Mat::ones(5, 5, CV_8U));
    return wide;
}

void Write(cv::Mat &page, const std::string &text, cv::Point at, int gray = 25, int thickness = 2)
{
    cv::putText(page, text, at, cv::FONT_HERSHEY_SIMPLEX, 0.9, cv::Scalar::all(gray), thickness,
                cv::LINE_AA);
}

} // namespace

TEST(GrayPrint, StaysWhereWritingRunsAcrossItsEdge)
{
    const cv::Scalar gray = cv::Scalar::all(180);
    cv::Mat column = White(), logo = White(), watermark = White(), sidebar = White();
    column(cv::Rect(600, 500, 400, 1300)).setTo(gray);
    cv::circle(logo, {820, 1100}, 450, gray, cv::FILLED, cv::LINE_AA);
    cv::putText(watermark, "COPY", {250, 1300}, cv::FONT_HERSHEY_SIMPLEX, 14, gray, 70,
                cv::LINE_AA);
    sidebar.colRange(0, 500).setTo(gray);
    cv::Mat twoColumns = Letter().clone();
    twoColumns(cv::Range(450, twoColumns.rows), cv::Range(450, 560)).setTo(cv::Scalar::all(255));
    for (const auto &[name, print, ground] :
         {std::tuple("column", Letter(), column), std::tuple("logo", Letter(), logo),
          std::tuple("watermark", Letter(), watermark),
          std::tuple("sidebar", twoColumns, sidebar)}) {
        const cv::Mat clean = Cleaned(Times(print, ground)), isBare = ~Widened(Green(print) < 235);
        EXPECT_LT(Share(clean > 220, isBare & ~Widened(Green(ground) > 180)), 0.02) << name;
        EXPECT_LT(Share(clean < 240, isBare & ~Widened(Green(ground) < 255)), 0.01) << name;
    }
}

// Short creases look as straight as the edges of a table's cells.
TEST(GrayPrint, IsNotSeenInTheFacetOfACrumpledPage)
{
    const cv::Mat print = Letter()(cv::Rect(250, 300, 1100, 1400));
    cv::Mat light = White(print.size()), ground;
    light(cv::Rect(0, 0, 260, 200)).setTo(cv::Scalar::all(190));
    light(cv::Rect(0, 0, 120, 460)).setTo(cv::Scalar::all(190));
    cv::GaussianBlur(light, light, {}, 1);
    const cv::Mat page = Photographed(Times(print, light)), value = Green(page);
    PageCells cells = MeasureCells(value, page, 140);
    cv::resize(Green(light) > 220, ground, cells.brightness.size()); // as a map may see it
    cells.isPaperColour = FindPaperColour(cells, ground);
    EXPECT_GT(Share(FindLitSheet(value, cells, ground), ground == 0), 0.8);
}

// The arm of a lamp, where nothing is written. In ink it would be as sharp as the letters.
TEST(GrayPrint, IsNotSeenInAShadowOnPlainPaper)
{
    cv::Mat print = Letter().clone();
    print.rowRange(1200, print.rows).setTo(cv::Scalar::all(255));
    for (const auto &[name, softness, isShadow] :
         {std::tuple("shadow", 4.0, true), std::tuple("ink", 0.3, false)}) {
        cv::Mat light = White(print.size());
        cv::line(light, {450, 1400}, {1150, 1950}, cv::Scalar::all(190), 130, cv::LINE_AA);
        cv::GaussianBlur(light, light, {}, softness);
        const double white = Share(Cleaned(Times(print, light)) > 240, Green(light) < 235);
        EXPECT_EQ(white > 0.95, isShadow) << name << ": " << white;
        EXPECT_EQ(white < 0.05, !isShadow) << name << ": " << white;
    }
}

TEST(GrayPrint, IsNotSeenInAShadowThatEndsAlongARowOfWriting)
{
    const cv::Mat &letter = Letter();
    cv::Mat rows, ground = White();
    cv::reduce(Green(letter), rows, 1, cv::REDUCE_AVG, CV_32F);
    cv::Point row;
    cv::minMaxLoc(rows.rowRange(letter.rows / 2, letter.rows * 3 / 5), nullptr, nullptr, &row);
    const int rim = letter.rows / 2 + row.y, rise = letter.cols / 200;
    cv::fillConvexPoly(ground,
                       std::vector<cv::Point>{{0, rim + rise},
                                              {letter.cols, rim - rise},
                                              {letter.cols, letter.rows},
                                              {0, letter.rows}},
                       cv::Scalar::all(140));
    const cv::Mat cleaned = Cleaned(Times(letter, ground));
    EXPECT_GT(cv::mean(cleaned(cv::Rect(20, rim + 50, 60, letter.rows - rim - 70)))[0], 240);
}

// A table that lies askew looks like many thin shadows.
TEST(GrayPrint, StaysBelowTheShadowOfALampsArmAndInATurnedTable)
{
    const cv::Size size(1700, 2400);
    cv::Mat form = White(size), light = White(size), table = White(size);
    for (int y = 200; y < 2200; y += 500) {
        form(cv::Rect(100, y, 1500, 400)).setTo(cv::Scalar::all(205));
        for (int box = y + 90; box < y + 350; box += 130)
            form(cv::Rect(130, box, 1400, 80)).setTo(cv::Scalar::all(255));
    }
    cv::line(light, {-50, 300}, {1200, 1900}, cv::Scalar::all(160), 45, cv::LINE_AA);
    cv::GaussianBlur(light, light, {}, 3);
    cv::Mat difference;
    cv::absdiff(Cleaned(Times(form, light)), Cleaned(form), difference);
    EXPECT_LT(Share(difference > 25, Green(light) < 170), 0.05);

    for (int y = 300; y < 2000; y += 120)
        table(cv::Rect(150, y, 1400, 60)).setTo(cv::Scalar::all(205));
    cv::warpAffine(table, table, cv::getRotationMatrix2D({850, 1200}, 6, 1), size, cv::INTER_LINEAR,
                   cv::BORDER_REPLICATE);
    EXPECT_LT(Share(Cleaned(table) > 235, Green(table) < 210), 0.02);
}

// Its white fields lie close to the letters beside them, as if a shadow cut through those.
TEST(GrayPrint, StaysInAFormWhosePanelsReachThePagesEdges)
{
    const cv::Size size(1700, 2400);
    cv::Mat print = White(size), ground = White(size);
    for (int y = 250; y < 2000; y += 420) {
        ground(cv::Rect(0, y, size.width, 390)).setTo(cv::Scalar::all(215));
        for (int box = y + 90; box < y + 350; box += 100) {
            const cv::Rect field(130, box, 1440, 62);
            ground(field).setTo(cv::Scalar::all(255));
            cv::rectangle(print, field, cv::Scalar::all(90), 2);
            Write(print, "Name            Street                Town", {150, box - 8});
            Write(print, "Order 1578      12 boxes of paper", {150, box + 30});
        }
    }
    for (const double askew : {0.0, 0.8, -1.7, 2.6}) {
        const cv::Mat turn = cv::getRotationMatrix2D({850, 1200}, askew, 1);
        cv::Mat turnedPrint, turned;
        cv::warpAffine(print, turnedPrint, turn, size, cv::INTER_LINEAR, cv::BORDER_REPLICATE);
        cv::warpAffine(ground, turned, turn, size, cv::INTER_LINEAR, cv::BORDER_REPLICATE);
        const cv::Mat isGray = (Green(turned) < 220) & ~Widened(Green(turnedPrint) < 235);
        EXPECT_LT(Share(Cleaned(Times(turnedPrint, turned)) > 235, isGray), 0.05) << askew;
    }
}

// There the edges of the rows vanish: the light changes as much as the print. Only a row whose
// corner lies there may pass for paper.
TEST(GrayPrint, StaysInATableBelowTheSoftRimOfAShadow)
{
    const cv::Size size(1700, 2400);
    for (const double askew : {0.0, 1.5}) {
        cv::Mat table = White(size), light = White(size);
        for (int y = 300; y < 2100; y += 180)
            table(cv::Rect(180, y, 1370, 95)).setTo(cv::Scalar::all(215));
        cv::warpAffine(table, table, cv::getRotationMatrix2D({850, 1200}, askew, 1), size,
                       cv::INTER_LINEAR, cv::BORDER_REPLICATE);
        cv::fillConvexPoly(light,
                           std::vector<cv::Point>{{0, 1500}, {1700, 900}, {1700, 2400}, {0, 2400}},
                           cv::Scalar::all(165));
        cv::GaussianBlur(light, light, {}, 22);
        const cv::Mat isRow = (Green(table) < 220) & (Green(light) > 170) & (Green(light) < 250);
        EXPECT_LT(Share(Cleaned(Times(table, light)) > 240, isRow), 0.35) << askew;
    }
}

TEST(LampShadow, GoesWithItsFoot)
{
    const cv::Size size(1700, 2400);
    cv::Mat print = White(size), light = White(size);
    for (int y = 200; y < 2200; y += 110)
        Write(print, "12 boxes of paper       Monday       140.50", {200, y});
    print(cv::Rect(1100, 300, 400, 160)).setTo(cv::Scalar::all(205));
    const cv::Scalar dark = cv::Scalar::all(190);
    cv::line(light, {-50, 700}, {700, 1150}, dark, 70, cv::LINE_AA);
    const std::vector<cv::Point> foot{{750, 1010}, {879, 1087}, {730, 1335}, {601, 1258}};
    cv::fillConvexPoly(light, foot, dark, cv::LINE_AA);
    cv::GaussianBlur(light, light, {}, 1.5);
    const cv::Mat cleaned = Cleaned(Times(print, light)), isBare = ~Widened(Green(print) < 235);
    EXPECT_LT(Share(cleaned < 235, isBare & (Green(light) < 195)), 0.03);
    EXPECT_LT(cv::mean(cleaned(cv::Rect(1120, 320, 360, 120)))[0], 225);
}

TEST(GrayPrint, IsNotSeenInTheUprightShadowOfAPhoneOnATable)
{
    cv::Mat table = White(), light = White();
    for (int y = 900; y < 1400; y += 120)
        table(cv::Rect(250, y, 1200, 60)).setTo(cv::Scalar::all(215));
    light(cv::Rect(170, 600, 500, 900)).setTo(cv::Scalar::all(175));
    cv::GaussianBlur(light, light, {}, 3);
    const cv::Mat isBare = (Green(table) == 255) & ~Widened(Green(Letter()) < 235);
    const cv::Mat cleaned = Cleaned(Times(Times(Letter(), table), light));
    EXPECT_GT(Share(cleaned > 235, isBare & (Green(light) < 180)), 0.9);
}

TEST(RedPrint, LeavesItsBlackLettersReadable)
{
    const cv::Size size(1200, 1600);
    cv::Mat print = White(size), ground = White(size);
    for (int y = 200; y < 1400; y += 200) {
        Write(print, "1578.09", {220, y + 36}, 25, 3);
        cv::rectangle(ground, cv::Rect(200, y, 180, 50),
                      y % 400 == 0 ? cv::Scalar(35, 27, 229) : cv::Scalar(160, 0, 225), cv::FILLED);
    }
    const cv::Mat letters = Green(print) < 100, isTag = Green(ground) < 100;
    for (const double light : {1.0, 0.65}) {
        const cv::Mat page = Times(print, ground) * light, ink = Ink(page);
        EXPECT_GT(Share(ink, letters), 0.95) << light;
        EXPECT_LT(Share(ink, ~Widened(letters)), 0.001) << light;
        const cv::Mat gray = ToReadableGray(Photographed(page));
        EXPECT_GT(cv::mean(gray, isTag & ~Widened(letters))[0],
                  cv::mean(gray, letters)[0] + 60 * light)
            << light;
    }
}

TEST(BlackAndWhite, LeavesOnlyTheWritingOfShadedRowsAndSharpShadows)
{
    const cv::Size size(1200, 1600);
    cv::Mat print = White(size), gray = White(size), orange = White(size), shadow = White(size);
    for (int y = 200; y < 1400; y += 50) {
        Write(print, "12 boxes of paper       delivered on Monday       140.50", {130, y + 34});
        if (y % 100 == 0) {
            gray(cv::Rect(100, y, 1000, 50)).setTo(cv::Scalar::all(110 + y / 20));
            orange(cv::Rect(100, y, 1000, 50)).setTo(cv::Scalar(140, 170, 205));
        }
    }
    cv::line(shadow, {1300, 1500}, {500, 600}, cv::Scalar::all(120), 400);
    cv::GaussianBlur(shadow, shadow, {}, 2);
    const cv::Mat letters = Green(print) < 100;
    for (const auto &[name, ground] :
         {std::pair("gray", gray), std::pair("orange", orange), std::pair("shadow", shadow)}) {
        const cv::Mat ink = Ink(Times(print, ground));
        EXPECT_GT(Share(ink, letters), 0.97) << name;
        EXPECT_LT(Share(~Widened(letters), ink), 0.01) << name;
    }
}

// Its brighter rim is no white writing on a black band.
TEST(BlackAndWhite, KeepsTheWritingInASoftShadowAndNothingElse)
{
    cv::Mat print = Letter().clone();
    print.rowRange(900, print.rows).setTo(cv::Scalar::all(255));
    const cv::Mat letters = Green(print) < 100;
    for (const double rim : {25, 40, 70}) {
        cv::Mat shadow = White();
        cv::line(shadow, {1500, -100}, {200, 2500}, cv::Scalar::all(115), 500);
        cv::blur(shadow, shadow, cv::Size2d(3 * rim, 3 * rim));
        const cv::Mat ink = Ink(Times(print, shadow));
        EXPECT_GT(Share(ink, letters), 0.97) << rim;
        EXPECT_LT(Share(~Widened(letters), ink), 0.01) << rim;
    }
}

TEST(BlackAndWhite, OutlinesTheLabelledPartsOfCharts)
{
    cv::Mat page = Letter().clone();
    page.rowRange(700, 1500).setTo(cv::Scalar::all(255));
    cv::Mat bar = White(), pie = White(), labels = White();
    bar(cv::Rect(250, 800, 140, 600)).setTo(cv::Scalar::all(160));
    cv::circle(pie, {1000, 1100}, 250, {60, 130, 235}, cv::FILLED);
    for (const cv::Point &at : {cv::Point(280, 860), {880, 1020}, {1060, 1050}, {960, 1220}})
        Write(labels, "25 %", at);
    const cv::Mat ink = Ink(Times(Times(page, labels), Times(bar, pie)));
    for (const cv::Mat &part : {bar, pie}) {
        const cv::Mat inside = Green(part) < 255;
        EXPECT_GT(Share(Widened(Widened(Widened(ink))), inside & Widened(~inside)), 0.95);
        EXPECT_LT(Share(ink, inside), 0.1);
    }
    EXPECT_GT(Share(ink, Green(labels) < 100), 0.97);
}

TEST(BlackAndWhite, KeepsThinWhiteLettersOnGray)
{
    cv::Mat page = Letter().clone(), header = page(cv::Rect(150, 700, 1300, 80));
    page.rowRange(660, 820).setTo(cv::Scalar::all(255));
    header.setTo(cv::Scalar::all(140));
    Write(header, "Item       Quantity       Price       Total", {30, 50}, 235, 2);
    const cv::Mat ink = Ink(page)(cv::Rect(150, 700, 1300, 80)), letters = Green(header) > 225;
    EXPECT_LT(Share(ink, letters), 0.1);
    EXPECT_GT(Share(ink, ~Widened(letters)), 0.95);
}
