#include "testkit/pages/book_spread.h"

#include <algorithm>
#include <cmath>
#include <opencv2/imgproc.hpp>
#include <vector>

namespace
{

// How high a page lies at a distance from the gutter, both relative to the page's width: it comes
// steeply out of the gutter, reaches its top and sinks to the desk.
double Height(double t)
{
    if (t <= 0 || t >= 1)
        return 0;
    return std::sqrt(t) * std::pow(1 - t, 2) / 0.286;
}

// What each column of the frame sees of a book whose gutter stands in the middle.
struct Column
{
    double paper = -1;  // distance from the gutter along the paper, relative to its width
    bool right = false; // which page
    double scale = 1;   // larger where the paper is nearer to the camera
    double light = 1;
};

std::vector<Column> LookAt(const SpreadSettings &settings)
{
    const int width = settings.frame.width;
    const double pageWidth = settings.fill * width / 2; // in frame pixels at desk height
    const double relief = settings.curl * width;        // the same unit: the camera is that far
    constexpr int steps = 20000;
    std::vector<double> along(steps + 1, 0.0); // way along the paper
    std::vector<Column> columns(width);
    for (int i = 1; i <= steps; ++i) {
        const double rise = (Height(double(i) / steps) - Height((i - 1.0) / steps)) * relief;
        along[i] = along[i - 1] + std::hypot(pageWidth / steps, rise);
    }
    for (int i = 0; i <= steps; ++i) {
        const double t = double(i) / steps;
        const double scale = 1 / (1 - settings.curl * Height(t));
        const double slope = (Height(t + 1e-3) - Height(t - 1e-3)) / 2e-3 * relief / pageWidth;
        const double offset = t * pageWidth * scale;
        for (const bool right : {false, true}) {
            const int x = static_cast<int>(width / 2.0 + (right ? offset : -offset));
            if (x < 0 || x >= width)
                continue;
            Column &column = columns[x];
            column.paper = along[i] / along[steps];
            column.right = right;
            column.scale = scale;
            // The lamp stands to the left: slopes that turn away from it are darker.
            const double lit = 1 - settings.shade * std::max(0.0, right ? -slope : slope) -
                               0.3 * settings.shade * std::abs(slope);
            column.light = std::clamp(lit, 0.3, 1.0) *
                           (1 - settings.gutterShadow * std::exp(-t * t / (2 * 0.02 * 0.02)));
        }
    }
    return columns;
}

cv::Mat Desk(const SpreadSettings &settings, cv::RNG &random)
{
    cv::Mat grain(settings.frame / 8, CV_32F), desk;
    random.fill(grain, cv::RNG::NORMAL, settings.desk, 10);
    cv::resize(grain, desk, settings.frame, 0, 0, cv::INTER_CUBIC);
    cv::merge(std::vector<cv::Mat>{desk * 0.8, desk * 0.95, desk}, desk);
    return desk;
}

cv::Mat Lay(const cv::Mat &left, const cv::Mat &right, const cv::Mat &desk,
            const SpreadSettings &settings)
{
    const std::vector<Column> columns = LookAt(settings);
    const double pageWidth = settings.fill * settings.frame.width / 2;
    const double perPixel = left.cols / pageWidth;
    cv::Mat picture = desk.clone();
    cv::Mat mapX(settings.frame.height, 1, CV_32F), mapY(mapX.size(), CV_32F), strip;
    for (int x = 0; x < settings.frame.width; ++x) {
        const Column &column = columns[x];
        if (column.paper < 0)
            continue;
        const double inPrint =
            column.right ? column.paper * left.cols : (1 - column.paper) * left.cols;
        for (int y = 0; y < settings.frame.height; ++y) {
            const double fromMiddle = (y - settings.frame.height / 2.0) / column.scale;
            mapX.at<float>(y) = static_cast<float>(inPrint);
            mapY.at<float>(y) = static_cast<float>(left.rows / 2.0 + fromMiddle * perPixel);
        }
        cv::remap(column.right ? right : left, strip, mapX, mapY, cv::INTER_LINEAR,
                  cv::BORDER_CONSTANT, cv::Scalar::all(-1));
        for (int y = 0; y < settings.frame.height; ++y) {
            const float row = mapY.at<float>(y);
            if (row >= 0 && row < static_cast<float>(left.rows))
                picture.at<cv::Vec3f>(y, x) = strip.at<cv::Vec3b>(y) * column.light;
        }
    }
    return picture;
}

} // namespace

cv::Mat PhotographSpread(const cv::Mat &leftPage, const cv::Mat &rightPage,
                         const SpreadSettings &settings)
{
    cv::RNG random(settings.seed);
    const cv::Mat desk = Desk(settings, random);
    cv::Mat picture = Lay(leftPage, rightPage, desk, settings);

    const float width = static_cast<float>(settings.frame.width);
    const float height = static_cast<float>(settings.frame.height);
    const cv::Matx23d turn =
        cv::getRotationMatrix2D({width / 2, height / 2}, settings.turn, 1);
    std::vector<cv::Point2f> corners{{0, 0}, {width, 0}, {width, height}, {0, height}}, seen;
    cv::transform(corners, seen, turn);
    const float inwards = static_cast<float>(settings.tilt) * width / 2;
    seen[0].x += inwards;
    seen[1].x -= inwards;
    cv::Mat photo = desk.clone();
    cv::warpPerspective(picture, photo, cv::getPerspectiveTransform(corners, seen),
                        settings.frame, cv::INTER_LINEAR, cv::BORDER_TRANSPARENT);

    cv::GaussianBlur(photo, photo, {}, 0.7);
    cv::Mat noise(photo.size(), photo.type());
    random.fill(noise, cv::RNG::NORMAL, 0, settings.noise);
    photo += noise;
    photo.convertTo(photo, CV_8U);
    return photo;
}
