/*
 * Estimates how bright bare paper would be where print hides it. SpreadLight fills the gaps from
 * the paper around through ever smaller pictures, then takes the light under even print from the
 * print's own brightness and its share of the paper's, and last closes the seams in the ground.
 * Regions that the second step can't judge keep the filled light, so the filling must come first.
 * FitLight lays a single smooth surface through the sheet's cells instead.
 */
#include "capture/imaging/light_under_print.h"

#include "capture/imaging/page_regions.h"
#include "capture/imaging/steps.h"

#include <opencv2/imgproc.hpp>

#include <algorithm>

namespace
{

// Fills gaps from a picture of half the size, whose gaps are filled in the same way.
cv::Mat FillGaps(const cv::Mat &light, const cv::Mat &isKnown)
{
    // Halving rounds up, so even a picture without any known cell ends at a single one.
    if (light.total() == 1 || cv::countNonZero(isKnown == 0) == 0)
        return light;
    const cv::Size half((light.cols + 1) / 2, (light.rows + 1) / 2);
    cv::Mat smallLight, smallKnown, filled;
    cv::resize(light.mul(isKnown), smallLight, half, 0, 0, cv::INTER_AREA);
    cv::resize(isKnown, smallKnown, half, 0, 0, cv::INTER_AREA);
    // Gaps count as 0 in the means, so the known share is divided out: 200 beside three gaps gives
    // 50 / 0.25 = 200. The limit avoids dividing by 0.
    smallLight = smallLight / cv::max(smallKnown, 1e-6);
    // One known cell in four is enough for the smaller cell to count as fully known.
    cv::resize(FillGaps(smallLight, cv::min(smallKnown * 4, 1)), filled, light.size());
    return filled + isKnown.mul(light - filled);
}

// What the light on the paper allows near every cell of the print; 0 for the brightest where no
// paper is near.
struct NearLight
{
    NearLight(const cv::Mat &light, const cv::Mat &isPrint)
        : darkest(light.clone()), brightest(light.clone())
    {
        const cv::Mat near = cv::Mat::ones(21, 21, CV_8U); // a row of a table
        // Print gets values that can't win the minimum or maximum, so only paper up to 10 cells
        // away counts.
        darkest.setTo(255, isPrint);
        brightest.setTo(0, isPrint);
        cv::erode(darkest, darkest, near);
        cv::dilate(brightest, brightest, near);
    }
    bool IsKnown(const cv::Point &cell) const { return brightest.at<uchar>(cell) != 0; }

    cv::Mat darkest, brightest;
};

// The least and the most light on the sheet along a rim.
std::pair<float, float> LightAlong(const PageCells &page, const Rim &rim)
{
    float darkest = 255, brightest = 0;
    for (size_t i = 0; i < rim.cells.size(); i++) {
        const float light = page.brightness.at<uchar>(rim.cells[i]) / rim.ratios[i];
        darkest = std::min(darkest, light);
        brightest = std::max(brightest, light);
    }
    return {darkest, brightest};
}

// Even print under a shadow is darker by as much as the paper beside it.
void FollowRimsAcrossPrint(const PageCells &page, const cv::Mat &sheet, PrintLight &found)
{
    constexpr size_t fewestCells = 8;
    constexpr double even = 0.5, evenGround = 0.9;
    const cv::Mat isPrint = sheet == 0;
    const NearLight near(found.light, isPrint);
    for (const Region &region : FindRegions(page, isPrint, fewestCells)) {
        // Small means that every cell has paper near. Then half of an even rim is enough; other
        // regions need 0.9 and must end at a box.
        const bool isSmall =
            std::all_of(region.begin(), region.end(),
                        [&near](const cv::Point &cell) { return near.IsKnown(cell); });
        const Rim rim = FindRim(page, region, sheet, sharpRim);
        const Rim::EvenPart part = rim.FindEvenPart();
        if (part.ratio <= 0 ||
            static_cast<double>(part.cells.size()) <
                (isSmall ? even : evenGround) * static_cast<double>(rim.cells.size()))
            continue;
        if (!isSmall && !EndsAtBox(region, part.cells)) // a picture
            continue;
        const auto [darkest, brightest] = LightAlong(page, rim);
        for (const cv::Point &cell : region) {
            const bool isNear = near.IsKnown(cell);
            // With a ratio of 0.8, a cell of 120 lies in a light of 150, and its ground is 204. A
            // letter of 40 would give 50: the lower limit keeps writing from passing for a shadow.
            found.light.at<uchar>(cell) = cv::saturate_cast<uchar>(
                std::clamp<float>(page.brightness.at<uchar>(cell) / part.ratio,
                                  isNear ? near.darkest.at<uchar>(cell) : darkest,
                                  isNear ? near.brightest.at<uchar>(cell) : brightest));
            found.ground.at<uchar>(cell) = cv::saturate_cast<uchar>(part.ratio * 255);
        }
    }
}

// The cells on the edges of print and shadows belong to one side or the other.
void FillEdges(cv::Mat &ground)
{
    constexpr int edge = 2; // cells
    // Each round fills one more cell from either side with its brightest neighbour. Gaps wider
    // than 4 cells keep a 0 inside.
    for (int i = 0; i < edge; i++) {
        cv::Mat near;
        cv::dilate(ground, near, cv::Mat::ones(3, 3, CV_8U));
        near.copyTo(ground, ground == 0);
    }
}

} // namespace

PrintLight SpreadLight(const PageCells &page, const cv::Mat &sheet)
{
    cv::Mat isKnown, measured;
    sheet.convertTo(isKnown, CV_32F, 1.0 / 255);
    page.brightness.convertTo(measured, CV_32F);
    PrintLight found{{}, sheet.clone()};
    FillGaps(measured, isKnown).convertTo(found.light, CV_8U);
    FollowRimsAcrossPrint(page, sheet, found);
    FillEdges(found.ground);
    ShowStep("light", found.light);
    ShowStep("ground", found.ground);
    return found;
}

cv::Mat FitLight(const PageCells &page, const cv::Mat &sheet)
{
    using Terms = cv::Matx<double, 6, 1>;
    const auto termsAt = [&sheet](const cv::Point &cell) {
        const double x = static_cast<double>(cell.x) / sheet.cols;
        const double y = static_cast<double>(cell.y) / sheet.rows;
        return Terms(1, x, y, x * x, x * y, y * y);
    };
    std::vector<cv::Point> cells;
    cv::findNonZero(sheet, cells);
    // Least squares for a quadratic surface. The small diagonal keeps the products solvable when
    // the cells are too few or lie in a line; without any cells the light is 0 everywhere.
    cv::Matx<double, 6, 6> products = cv::Matx<double, 6, 6>::eye() * 1e-6;
    Terms sums, surface;
    for (const cv::Point &cell : cells) {
        const Terms terms = termsAt(cell);
        products += terms * terms.t();
        sums += terms * static_cast<double>(page.brightness.at<uchar>(cell));
    }
    cv::solve(products, sums, surface, cv::DECOMP_CHOLESKY);
    cv::Mat light(sheet.size(), CV_8U);
    for (int y = 0; y < light.rows; y++)
        for (int x = 0; x < light.cols; x++)
            light.at<uchar>(y, x) = cv::saturate_cast<uchar>(surface.dot(termsAt({x, y})));
    ShowStep("light", light);
    return light;
}
