// Finds printed pictures by their rims: a shadow comes in over the page's edge or fades out, a
// picture lies inside evenly lit margins and ends sharply.

#include "capture/imaging/light/printed_pictures.h"

#include "capture/imaging/basics/picture_tools.h"

#include <algorithm>
#include <cmath>
#include <opencv2/imgproc.hpp>

namespace pagecam
{

namespace
{

using Contour = std::vector<cv::Point>;

const cv::Size lookedAt(384, 544);
constexpr int margin = 4;            // how far inside the page's edges its paper is looked at
constexpr double print = 0.88 * 255; // is darker than this on white paper

// The light along one side of the page, as a row; empty where a shadow or print crosses it.
cv::Mat LightAlong(const cv::Mat &strip)
{
    constexpr int apart = 8, corner = 12;
    constexpr double mostChange = 0.12;
    cv::Mat row;
    cv::reduce(strip, row, 0, cv::REDUCE_AVG);
    for (int x = 0; x < corner; x++) { // the desk may show there
        row.col(corner).copyTo(row.col(x));
        row.col(row.cols - 1 - corner).copyTo(row.col(row.cols - 1 - x));
    }
    cv::medianBlur(row, row, 15);
    const cv::Mat light = BrightestChannel(row);
    for (int x = apart; x < light.cols; x++) {
        const int before = light.at<uchar>(x - apart), here = light.at<uchar>(x);
        if (std::abs(here - before) > mostChange * std::max(here, before))
            return {};
    }
    row.convertTo(row, CV_32F);
    return row;
}

// How bright bare paper would be everywhere on the page, judged by its four margins.
cv::Mat PaperLight(const cv::Mat &small)
{
    if (small.channels() != 3)
        return {};
    const int rows = small.rows, columns = small.cols;
    const cv::Mat top = LightAlong(small.rowRange(margin, margin + 3)),
                  bottom = LightAlong(small.rowRange(rows - margin - 3, rows - margin)),
                  left = LightAlong(small.colRange(margin, margin + 3).t()),
                  right = LightAlong(small.colRange(columns - margin - 3, columns - margin).t());
    if (top.empty() || bottom.empty() || left.empty() || right.empty())
        return {};
    const auto corner = [](const cv::Mat &side, int at, const cv::Mat &other, int otherAt) {
        return (side.at<cv::Vec3f>(at) + other.at<cv::Vec3f>(otherAt)) * 0.5f;
    };
    const cv::Vec3f topLeft = corner(top, 0, left, 0),
                    topRight = corner(top, columns - 1, right, 0),
                    bottomLeft = corner(bottom, 0, left, rows - 1),
                    bottomRight = corner(bottom, columns - 1, right, rows - 1);
    cv::Mat light(small.size(), CV_32FC3);
    for (int y = 0; y < rows; y++) {
        const float v = static_cast<float>(y) / static_cast<float>(rows - 1);
        const cv::Vec3f fromLeft = left.at<cv::Vec3f>(y) - topLeft * (1 - v) - bottomLeft * v,
                        fromRight = right.at<cv::Vec3f>(y) - topRight * (1 - v) - bottomRight * v;
        for (int x = 0; x < columns; x++) {
            const float u = static_cast<float>(x) / static_cast<float>(columns - 1);
            const cv::Vec3f here = top.at<cv::Vec3f>(x) * (1 - v) + bottom.at<cv::Vec3f>(x) * v +
                                   fromLeft * (1 - u) + fromRight * u;
            for (int channel = 0; channel < 3; channel++)
                light.at<cv::Vec3f>(y, x)[channel] = std::max(here[channel], 1.0f);
        }
    }
    return light;
}

// A page as if its paper were white and blank but for pictures.
struct EvenPage
{
    cv::Mat light, darkest, steps;
};

EvenPage Even(const cv::Mat &blank)
{
    const cv::Mat light = PaperLight(blank);
    if (light.empty())
        return {};
    cv::Mat even, steps;
    blank.convertTo(even, CV_32F);
    cv::divide(even, light, even, 255);
    even.convertTo(even, CV_8U);
    const cv::Mat darkest = DarkestChannel(even);
    cv::morphologyEx(darkest, steps, cv::MORPH_GRADIENT, cv::Mat::ones(5, 5, CV_8U));
    return {light, darkest, steps};
}

struct Print
{
    Contour outline;
    cv::Rect box;
    double sharp; // the part of the outline that is a clear step
};

// What is darker than paper and lies inside the margins.
std::vector<Print> FindPrint(const EvenPage &page, double leastArea)
{
    constexpr int leastStep = 20;
    const cv::Rect inside(margin, margin, lookedAt.width - 2 * margin,
                          lookedAt.height - 2 * margin);
    std::vector<Print> found;
    for (Contour &outline : OuterContours(page.darkest < print, cv::CHAIN_APPROX_NONE)) {
        const cv::Rect box = cv::boundingRect(outline);
        if (box.area() < leastArea * lookedAt.area() || (box & inside) != box)
            continue;
        const auto sharp = std::count_if(outline.begin(), outline.end(), [&](cv::Point point) {
            return page.steps.at<uchar>(point) >= leastStep;
        });
        const double share = static_cast<double>(sharp) / static_cast<double>(outline.size());
        found.push_back({std::move(outline), box, share});
    }
    return found;
}

// As bright as it would be on white paper.
cv::Mat OnWhitePaper(const cv::Mat &page, const cv::Mat &paperLight)
{
    constexpr double quiteWhite = 255 / 0.97;
    cv::Mat light, restored;
    cv::resize(paperLight, light, page.size(), 0, 0, cv::INTER_LINEAR);
    page.convertTo(restored, CV_32F);
    cv::divide(restored, light, restored, quiteWhite);
    restored.convertTo(restored, CV_8U);
    return restored;
}

} // namespace

cv::Mat WithoutWriting(const cv::Mat &page)
{
    cv::Mat small;
    cv::resize(page, small, lookedAt * 2, 0, 0, cv::INTER_AREA);
    cv::morphologyEx(small, small, cv::MORPH_CLOSE, cv::Mat::ones(9, 9, CV_8U));
    cv::resize(small, small, lookedAt, 0, 0, cv::INTER_AREA);
    return small;
}

bool HasPictureOnPaper(const cv::Mat &blank)
{
    constexpr double leastArea = 0.05, leastSharp = 0.95, leastOfBox = 0.95;
    const EvenPage even = Even(blank);
    if (even.light.empty())
        return false;
    const std::vector<Print> found = FindPrint(even, leastArea);
    return std::any_of(found.begin(), found.end(), [](const Print &part) {
        return part.sharp >= leastSharp &&
               cv::contourArea(part.outline) >= leastOfBox * part.box.area();
    });
}

cv::Mat WhitenMargins(const cv::Mat &page)
{
    const cv::Mat light = PaperLight(WithoutWriting(page));
    return light.empty() ? cv::Mat() : OnWhitePaper(page, light);
}

} // namespace pagecam
