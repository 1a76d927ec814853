#pragma once

#include "capture/imaging/pages/cut_page.h"

#include <optional>

struct FoundPage
{
    cv::RotatedRect box;
    std::vector<cv::Point2f> corners; // its own four where it has straight sides, else the box's
};

// How a page is looked for, everywhere in the application: what the preview outlines is what a
// capture cuts out.
struct PageSearch
{
    // What the functions of CCutPage and CDetectObject are called with. Only
    // GetCutPerspectiveTransform reads these three, when it has to find a page's edges itself.
    static constexpr double kThresholdFactor = 8.0;
    static constexpr int kMedianSize = 9;
    static constexpr int kKernelSize = 3; // of the gradient
    static constexpr float kScale = 0.2f; // of the picture that is searched
    static constexpr float kMinAreaRatio = 0.005f;

    // The page that is meant. None where it fills the photograph.
    static std::optional<FoundPage> Find(const cv::Mat &picture, float scale = kScale,
                                         float minAreaRatio = kMinAreaRatio);
    // With all that lie beside it; it comes first.
    static std::vector<FoundPage> FindAll(const cv::Mat &picture, float scale = kScale,
                                          float minAreaRatio = kMinAreaRatio);

    // The trim is taken off every side. False: there is no page.
    static bool Cut(const cv::Mat &picture, cv::Mat &page, int trim)
    {
        return CCutPage().CutPage(picture, page, kThresholdFactor, kMedianSize, kKernelSize, kScale,
                                  trim, kMinAreaRatio);
    }
    // The same, as if the camera had looked straight down on the page.
    static bool CutStraight(const cv::Mat &picture, cv::Mat &page, int trim, float scale = kScale,
                            float minAreaRatio = kMinAreaRatio);
};

// As if the camera had looked straight down on what lies between the four corners. Empty when the
// trim leaves nothing.
cv::Mat CutBetween(const cv::Mat &picture, const std::vector<cv::Point2f> &corners, int trim);
