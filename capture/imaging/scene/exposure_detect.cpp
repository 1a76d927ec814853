#include "capture/imaging/scene/exposure_detect.h"

#include "capture/imaging/basics/picture_tools.h"

#include <opencv2/imgproc.hpp>

#include <array>
#include <numeric>

int CExposureDetect::DetectExposure(cv::Mat picture)
{
    if (IsEmptyPicture(picture))
        return 0;
    const cv::Mat gray = ToGrayBlueHeavy(picture);
    cv::Mat unused;
    const int level =
        static_cast<int>(cv::threshold(gray, unused, 0, 255, cv::THRESH_BINARY | cv::THRESH_OTSU));
    std::array<int, 256> counts{};
    for (int y = 0; y < gray.rows; y++)
        for (int x = 0; x < gray.cols; x++)
            counts[gray.at<uchar>(y, x)]++;

    const int bright = std::accumulate(counts.begin() + level + 1, counts.end(), 0);
    int brighter = 0;
    for (int value = 255; value > level; value--) {
        brighter += counts[value];
        if (brighter > bright / 5)
            return value;
    }
    return 0;
}
