#include "capture/imaging/books/book_bands.h"

#include "capture/imaging/basics/picture_tools.h"
#include "capture/imaging/basics/quantile.h"

#include <opencv2/imgproc.hpp>

#include <algorithm>

namespace pagecam
{

namespace
{

// The share of each row that is darker or more coloured than paper. The rows are blurred along the
// page only, so that an edge across it stays sharp.
cv::Mat1f ShareOfPrint(const cv::Mat &page, cv::Size size)
{
    constexpr double darker = 0.75, mostColour = 0.25; // of the light on the paper
    cv::Mat small;
    cv::resize(page, small, size, 0, 0, cv::INTER_AREA);
    cv::medianBlur(small, small, 3); // writing
    const cv::Mat light = BrightestChannel(small), dark = DarkestChannel(small);
    cv::Mat sorted, colour;
    cv::sort(light.reshape(1, 1), sorted, cv::SORT_EVERY_ROW | cv::SORT_ASCENDING);
    const double paper = sorted.at<uchar>(sorted.cols * 3 / 4);
    cv::subtract(light, dark, colour);
    const cv::Mat print = (light < darker * paper) | (colour > mostColour * paper);
    cv::Mat1f shares;
    cv::reduce(print.colRange(size.width / 20, size.width - size.width / 20), shares, 1,
               cv::REDUCE_AVG, CV_32F);
    return shares / 255;
}

// How many rows from the first on are print from side to side. 0 when they don't end sharply: a
// shadow hardly ever lies so straight.
int DepthOfBand(const cv::Mat1f &shares)
{
    constexpr float nearlyAll = 0.7f, little = 0.35f;
    constexpr int rim = 2, edge = 2; // rows that may show the desk, or both
    const int farthest = shares.rows * 2 / 3;
    int depth = rim;
    while (depth < farthest && shares(depth) >= nearlyAll)
        depth++;
    if (depth == rim || depth == farthest || shares(depth + edge) > little)
        return 0;
    return depth + edge;
}

// As a share of the light, of 255.
cv::Mat Colourfulness(const cv::Mat &picture)
{
    const cv::Mat light = BrightestChannel(picture);
    cv::Mat colour;
    cv::subtract(light, DarkestChannel(picture), colour);
    cv::divide(colour, light, colour, 255);
    return colour;
}

// What is coloured, with the white numbers in it and without the long strips of a cover that shows
// along the page.
cv::Mat ColouredPatches(const cv::Mat &colour)
{
    constexpr double leastColour = 0.25 * 255;
    constexpr int stroke = 5, thinnest = 3;
    cv::Mat coloured = colour > leastColour, strips;
    cv::morphologyEx(coloured, coloured, cv::MORPH_CLOSE, cv::Mat::ones(stroke, stroke, CV_8U));
    const cv::Mat whole = coloured.clone();
    for (const cv::Size &strip : {cv::Size(1, colour.rows / 3), cv::Size(colour.cols / 3, 1)}) {
        cv::morphologyEx(whole, strips, cv::MORPH_OPEN, cv::Mat::ones(strip, CV_8U));
        coloured &= ~strips;
    }
    cv::morphologyEx(coloured, coloured, cv::MORPH_OPEN, cv::Mat::ones(thinnest, thinnest, CV_8U));
    return coloured;
}

// Part of a pale field may be just as coloured as that.
bool StandsOut(const cv::Mat &colour, cv::Rect patch)
{
    constexpr int around = 3;
    constexpr double mostlyPaper = 0.6; // the cover may show on one side
    const cv::Rect surroundings =
        cv::Rect(patch.tl() - cv::Point(around, around), patch.br() + cv::Point(around, around)) &
        cv::Rect({}, colour.size());
    std::vector<uchar> beside;
    for (int y = surroundings.y; y < surroundings.br().y; y++)
        for (int x = surroundings.x; x < surroundings.br().x; x++)
            if (!patch.contains({x, y}))
                beside.push_back(colour.at<uchar>(y, x));
    return beside.empty() || Quantile(beside, mostlyPaper) < cv::mean(colour(patch))[0] / 2;
}

} // namespace

cv::Rect WithoutBands(const cv::Mat &page)
{
    const cv::Size size(96, 136);
    const cv::Mat1f down = ShareOfPrint(page, size);
    cv::Mat1f up;
    cv::flip(down, up, 0);
    const int above = DepthOfBand(down), below = DepthOfBand(up);
    if (above + below > size.height * 3 / 4)
        return {{}, page.size()};
    const int first = page.rows * above / size.height, last = page.rows * below / size.height;
    return {0, first, page.cols, page.rows - first - last};
}

std::vector<cv::Rect> FindTabs(const cv::Mat &page)
{
    constexpr double leastFilled = 0.85; // a thumb is round
    constexpr int near = 14;             // the page's side, which may show the cover
    const cv::Size size(288, 408), least(4, 8), most(36, 130);
    cv::Mat small;
    cv::resize(page, small, size, 0, 0, cv::INTER_AREA);
    const cv::Mat colour = Colourfulness(small);
    std::vector<cv::Rect> tabs;
    for (const std::vector<cv::Point> &contour : OuterContours(ColouredPatches(colour))) {
        const cv::Rect box = cv::boundingRect(contour);
        std::vector<cv::Point> around; // also a number that the page's side cuts in two
        cv::convexHull(contour, around);
        if ((box.x > near && box.br().x < size.width - near) || box.width < least.width ||
            box.height < least.height || box.width > most.width || box.height > most.height ||
            cv::contourArea(around) < leastFilled * (box.width - 1) * (box.height - 1) ||
            !StandsOut(colour, box))
            continue;
        const double x = static_cast<double>(page.cols) / size.width,
                     y = static_cast<double>(page.rows) / size.height;
        tabs.push_back(cv::Rect(cv::Point(cvFloor(box.x * x), cvFloor(box.y * y)),
                                cv::Point(cvCeil(box.br().x * x), cvCeil(box.br().y * y))) &
                       cv::Rect({}, page.size()));
    }
    return tabs;
}

} // namespace pagecam
