// Linear codes, region by region.

#include "capture/imaging/basics/geometry.h"
#include "capture/imaging/basics/picture_tools.h"
#include "capture/imaging/cleaning/binarization.h"
#include "capture/imaging/codes/recognize_barcode.h"
#include "capture/imaging/codes/zbar_scan.h"
#include "capture/imaging/pages/cut_page.h"

#include <algorithm>
#include <cmath>
#include <opencv2/imgproc.hpp>

namespace
{

// Whether an upright box around the region holds little besides it.
bool LiesNearAnAxis(const cv::RotatedRect &region)
{
    const double diagonal = std::atan2(region.size.width, region.size.height);
    const double turn = std::abs(region.angle) * CV_PI / 180;
    if (turn < CV_PI / 4)
        return turn < 2 * diagonal / 3;
    return turn > CV_PI / 4 && CV_PI / 2 - turn < 2 * (CV_PI / 2 - diagonal) / 3;
}

// The region with room for the quiet zones: upright where that serves, then along its own angle.
std::vector<cv::Mat> CropsOf(const cv::Mat &image, const cv::RotatedRect &region)
{
    std::vector<cv::Mat> crops;
    CCutPage cutter;
    if (LiesNearAnAxis(region)) {
        const cv::RotatedRect doubled(region.center, region.size * 2.0f, region.angle);
        cutter.CutPage(image, crops, doubled.boundingRect());
        crops.resize(std::min<size_t>(crops.size(), 1));
    }
    const cv::Size2f widened(region.size.width * 2, region.size.height);
    crops.push_back(
        cutter.GetSubImage(image, cv::RotatedRect(region.center, widened, region.angle)));
    return crops;
}

} // namespace

bool Recognize1DBarcode(cv::Mat image, bool alreadyBinarized, std::vector<std::string> &codes)
{
    codes.clear();
    if (IsEmptyPicture(image))
        return false;
    cv::Mat picture = image;
    if (!alreadyBinarized) {
        picture = cv::Mat(); // the image's pixels belong to the caller
        CBinarization().LocalThreshold(image, 131, 20, picture);
    }
    std::vector<ScannedCode> found;
    if (!ScanWithZBar(ToGrayBlueHeavy(picture), CodeKinds::AllButQr, found))
        return false;
    Append(codes, found);
    return true;
}

bool CRecognizeBarcode::Recognize1DBarcode(std::vector<std::string> &codes, cv::Mat &image,
                                           bool alreadyBinarized)
{
    codes.clear();
    std::vector<cv::RotatedRect> regions;
    Detect1DBarcode(image, regions, alreadyBinarized);
    for (const cv::RotatedRect &region : regions) {
        std::vector<std::string> found;
        for (const cv::Mat &crop : CropsOf(image, region)) {
            ::Recognize1DBarcode(crop, true, found);
            if (found.empty() && !alreadyBinarized)
                ::Recognize1DBarcode(crop, false, found);
            if (!found.empty())
                break;
        }
        bool known = found.empty();
        for (size_t i = 1; i < codes.size() && !known; i += 2)
            known = codes[i] == found[1];
        if (!known)
            codes.insert(codes.end(), found.begin(), found.begin() + 2);
    }
    return true;
}

void DrawRotatedRect(cv::Mat &image, cv::RotatedRect rect)
{
    const std::vector<cv::Point> corners = GetRotatedRectCorners(rect);
    for (int i = 0; i < 3; ++i)
        cv::line(image, corners[i], corners[i + 1], cv::Scalar(255, 0, 0, 0), 9);
}
