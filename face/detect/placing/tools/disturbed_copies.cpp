#include "face/detect/placing/tools/disturbed_copies.h"

#include <opencv2/imgcodecs.hpp>
#include <opencv2/imgproc.hpp>

std::vector<DisturbedCopy> DisturbedCopies(const cv::Mat &picture, const cv::Rect &face)
{
    std::vector<DisturbedCopy> copies;
    const cv::Point2f middle(face.x + face.width / 2.0f, face.y + face.height / 2.0f);
    for (int angle : {10, -10}) {
        cv::Mat turned;
        cv::warpAffine(picture, turned, cv::getRotationMatrix2D(middle, angle, 1), picture.size(),
                       cv::INTER_LINEAR, cv::BORDER_REPLICATE);
        copies.push_back({"turned", turned, face});
    }
    const int shift = cvRound(0.08 * std::max(face.width, face.height));
    copies.push_back({"shifted", picture, face + cv::Point(shift, -shift)});
    copies.push_back({"shifted", picture, face - cv::Point(shift, -shift)});
    copies.push_back({"dark", cv::Mat(picture * 0.4), face});

    cv::Mat blurred;
    cv::resize(picture, blurred, {}, 1 / 3.0, 1 / 3.0, cv::INTER_AREA);
    cv::resize(blurred, blurred, picture.size(), 0, 0, cv::INTER_LINEAR);
    copies.push_back({"blurred", blurred, face});

    std::vector<uchar> jpeg;
    cv::imencode(".jpg", picture, jpeg, {cv::IMWRITE_JPEG_QUALITY, 15});
    copies.push_back({"poor JPEG", cv::imdecode(jpeg, cv::IMREAD_COLOR), face});
    return copies;
}
