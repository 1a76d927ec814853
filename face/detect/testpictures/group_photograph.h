#pragma once

#include <opencv2/core.hpp>

#include <vector>

// The group photograph of Debian's visp-images-data: 1280x926, gray, 29 faces of 35 to 80 pixels,
// most of them frontal.
namespace testpictures
{

cv::Mat GroupPhotograph();
// Another photograph of the same people in the same order, half again as large. Whoever is at one
// place in the first is within 35 pixels of the other place here.
cv::Mat SecondPhotograph();
cv::Point2d PlaceInSecond(const cv::Point2d &place);

const std::vector<cv::Rect> &FacesOfGroup();

struct Score
{
    int found = 0;  // faces with a box of their own
    int others = 0; // boxes without a face
};

// A box belongs to a face when they share at least 0.3 of the area that both cover.
Score CompareWithGroup(const std::vector<cv::Rect> &boxes);

// Shared area as part of the area that both cover.
double Overlap(const cv::Rect &a, const cv::Rect &b);

} // namespace testpictures
