// Finds printed pictures by their rims: a shadow comes in over the page's edge or fades out, a
// picture lies inside evenly lit margins and ends sharply.

#include "capture/imaging/printed_pictures.h"

#include "capture/imaging/picture_tools.h"

#include <algorithm>
#include <cmath>
#include <opencv2/imgproc.hpp>

namespace pagecam
{

namespace
{

using Contour = std::vector<cv::Point>;

const cv::Size lookedAt(384, 544);
constexpr int margin = 4; // how far inside the page's edges its paper is looked at

cv::Mat WithoutWriting(const cv::Mat &page)
{
    cv::Mat small;
    cv::resize(page, small, lookedAt * 2, 0, 0, cv::INTER_AREA);
    cv::morphologyEx(small, small, cv::MORPH_CLOSE, cv::Mat::ones(9, 9, CV_8U));
    cv::resize(small, small, lookedAt, 0, 0, cv::INTER_AREA);
    return small;
}

// The light along one side of the page, as a row; empty where a shadow or print crosses it.
cv::Mat LightAlong(const cv::Mat &strip)
{
    constexpr int apart = 8;
    constexpr double mostChange = 0.12;
    cv::Mat row;
    cv::reduce(strip, row, 0, cv::REDUCE_AVG);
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

// Whether much of the outline is a sharp step: shading fades out everywhere, a picture at most
// where it is as bright as paper.
bool EndsSharply(const Contour &outline, const cv::Mat &steps)
{
    constexpr int leastStep = 20;
    constexpr double leastShare = 0.5;
    const auto sharp = std::count_if(outline.begin(), outline.end(), [&](cv::Point point) {
        return steps.at<uchar>(point) >= leastStep;
    });
    return static_cast<double>(sharp) >= leastShare * static_cast<double>(outline.size());
}

} // namespace

void RestoreBleachedPictures(const cv::Mat &page, cv::Mat &cleaned)
{
    constexpr double print = 0.88 * 255, leastBleached = 0.002, leastFilled = 0.5, leastOfBox = 0.6;
    constexpr int white = 248;
    if (page.type() != CV_8UC3 || cleaned.type() != CV_8UC3)
        return;
    const cv::Mat small = WithoutWriting(page), light = PaperLight(small);
    if (light.empty())
        return;
    cv::Mat even; // the page as if its paper were white
    small.convertTo(even, CV_32F);
    cv::divide(even, light, even, 255);
    even.convertTo(even, CV_8U);
    const cv::Mat dark = DarkestChannel(even), printed = dark < print;
    cv::Mat bleached = printed & (DarkestChannel(WithoutWriting(cleaned)) >= white);
    cv::morphologyEx(bleached, bleached, cv::MORPH_OPEN, cv::Mat::ones(3, 3, CV_8U));
    if (cv::countNonZero(bleached) < leastBleached * lookedAt.area())
        return;

    cv::Mat steps, pictures = cv::Mat::zeros(lookedAt, CV_8U);
    cv::morphologyEx(dark, steps, cv::MORPH_GRADIENT, cv::Mat::ones(5, 5, CV_8U));
    const cv::Rect inside(margin, margin, lookedAt.width - 2 * margin,
                          lookedAt.height - 2 * margin);
    for (const Contour &outline : OuterContours(printed, cv::CHAIN_APPROX_NONE)) {
        const cv::Rect box = cv::boundingRect(outline);
        if (box.area() < leastBleached * lookedAt.area() || (box & inside) != box ||
            !EndsSharply(outline, steps))
            continue;
        cv::Mat whole = cv::Mat::zeros(lookedAt, CV_8U);
        FillContour(whole, outline, 255);
        const cv::Mat part = whole & printed;
        if (cv::countNonZero(part & bleached) < leastBleached * lookedAt.area())
            continue;
        // A sky as bright as paper belongs to its picture; a frame only runs around paper.
        const int area = cv::countNonZero(part);
        if (area >= leastOfBox * box.area())
            pictures(box) = 255;
        else
            pictures |= area >= leastFilled * cv::countNonZero(whole) ? whole : part;
    }
    if (cv::countNonZero(pictures) == 0)
        return;

    cv::dilate(pictures, pictures, cv::Mat::ones(3, 3, CV_8U));
    cv::Mat mask, lightThere, restored;
    cv::resize(pictures, mask, page.size(), 0, 0, cv::INTER_LINEAR);
    cv::resize(light, lightThere, page.size(), 0, 0, cv::INTER_LINEAR);
    page.convertTo(restored, CV_32F);
    cv::divide(restored, lightThere, restored, 255 / 0.97); // bare paper is quite white
    restored.convertTo(restored, CV_8U);
    restored.copyTo(cleaned, mask >= 128);
}

} // namespace pagecam
