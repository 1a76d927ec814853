#include "capture/imaging/desk_colours.h"

#include <opencv2/imgproc.hpp>

#include <vector>

// The squares of a table cloth have clear, straight sides, as papers do, but the next square of the
// same colour is near.
bool IsColouredAsDesk(const cv::Mat &picture, const cv::Mat &nearSheet, const cv::Mat &region)
{
    constexpr double mostAlike = 0.14;
    constexpr double sameColour = 18; // gray levels
    constexpr size_t samples = 16;
    std::vector<cv::Point> places;
    cv::findNonZero(region, places);
    if (places.empty())
        return false;
    cv::Rect box = cv::boundingRect(places);
    const cv::Size room = box.size() * 3 / 2;
    box = cv::Rect(box.tl() - cv::Point(room), box.size() + room * 2) & cv::Rect({}, region.size());
    cv::Mat around, alike;
    cv::dilate(region(box), around, cv::Mat::ones(7, 7, CV_8U));
    around = ~(around | nearSheet(box));
    double sum = 0;
    for (size_t i = 0; i < samples; i++) {
        const cv::Vec3b colour =
            picture.at<cv::Vec3b>(places[(2 * i + 1) * places.size() / (2 * samples)]);
        const cv::Scalar slack = cv::Scalar::all(sameColour);
        cv::inRange(picture(box), cv::Scalar(colour) - slack, cv::Scalar(colour) + slack, alike);
        sum += cv::countNonZero(alike & around);
    }
    return sum > mostAlike * samples * cv::countNonZero(around);
}
