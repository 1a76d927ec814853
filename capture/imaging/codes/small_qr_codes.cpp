#include "capture/imaging/codes/small_qr_codes.h"

#include "capture/imaging/basics/steps.h"

#include <opencv2/imgproc.hpp>

#include <algorithm>

namespace
{

// Where the brightness changes nearly everywhere, as wide as high. Lines of text are apart.
std::vector<cv::Rect> FindDensePatches(const cv::Mat &gray)
{
    constexpr int step = 4;                      // every so many pixels are looked at
    constexpr int smallest = 7, largest = 65;    // of those
    constexpr int leastChange = 40, margin = 12; // pixels
    constexpr double longer = 1.35, filled = 0.35;
    cv::Mat change, labels, boxes, centres;
    cv::morphologyEx(gray, change, cv::MORPH_GRADIENT, cv::Mat::ones(3, 3, CV_8U));
    cv::resize(change, change, gray.size() / step, 0, 0, cv::INTER_NEAREST);
    const cv::Mat isDense = change > leastChange;
    ShowStep("dense patches", isDense);
    const int count = cv::connectedComponentsWithStats(isDense, labels, boxes, centres, 4);
    std::vector<cv::Rect> patches;
    for (int label = 1; label < count; label++) {
        const int *at = boxes.ptr<int>(label);
        const cv::Rect box(at[cv::CC_STAT_LEFT], at[cv::CC_STAT_TOP], at[cv::CC_STAT_WIDTH],
                           at[cv::CC_STAT_HEIGHT]);
        const auto [shorter, wider] = std::minmax(box.width, box.height);
        if (shorter < smallest || wider > largest || wider > longer * shorter ||
            at[cv::CC_STAT_AREA] < filled * box.area())
            continue;
        const cv::Rect patch(box.x * step - margin, box.y * step - margin,
                             box.width * step + 2 * margin, box.height * step + 2 * margin);
        patches.push_back(patch & cv::Rect({}, gray.size()));
    }
    return patches;
}

// Brings out the modules, from which blur takes most.
cv::Mat EnlargeSharply(const cv::Mat &patch)
{
    constexpr int scale = 2;
    constexpr double amount = 2, reach = 2;
    cv::Mat large, soft;
    cv::resize(patch, large, {}, scale, scale, cv::INTER_CUBIC);
    cv::GaussianBlur(large, soft, {}, reach);
    cv::addWeighted(large, 1 + amount, soft, -amount, 0, large);
    return large;
}

} // namespace

std::vector<ScannedCode> ReadSmallQrCodes(const cv::Mat &gray)
{
    std::vector<ScannedCode> codes;
    if (std::min(gray.cols, gray.rows) < 32) // no code is that small
        return codes;
    for (const cv::Rect &patch : FindDensePatches(gray))
        ScanWithZBar(EnlargeSharply(gray(patch)), CodeKinds::QrOnly, codes);
    return codes;
}
