#pragma once

#include "capture/imaging/basics/resample.h"
#include "capture/imaging/pages/cut_page.h"

// How a page is looked for, everywhere in the application: what the preview outlines is what a
// capture cuts out. The numbers were tuned together, on photographs of pages on desks.
struct PageSearch
{
    static constexpr double kThresholdFactor = 8.0;
    static constexpr int kMedianSize = 9;
    static constexpr int kKernelSize = 3; // of the gradient
    static constexpr float kScale = 0.2f; // of the picture that is searched
    static constexpr float kMinAreaRatio = 0.005f;

    static bool Find(const cv::Mat &picture, cv::RotatedRect &page)
    {
        return CCutPage().GetCutRect(picture, page, kThresholdFactor, kMedianSize, kKernelSize,
                                     kScale, kMinAreaRatio);
    }
    static bool FindAll(const cv::Mat &picture, std::vector<cv::RotatedRect> &pages)
    {
        return CCutPage().GetCutRect(picture, pages, kThresholdFactor, kMedianSize, kKernelSize,
                                     kScale, kMinAreaRatio);
    }
    // The trim is taken off every side. False: there is no page.
    static bool Cut(const cv::Mat &picture, cv::Mat &page, int trim)
    {
        return CCutPage().CutPage(picture, page, kThresholdFactor, kMedianSize, kKernelSize, kScale,
                                  trim, kMinAreaRatio);
    }
    // The same, as if the camera had looked straight down on the page.
    static bool CutStraight(const cv::Mat &picture, cv::Mat &page, int trim)
    {
        cv::RotatedRect found;
        if (!Find(picture, found))
            return false;
        cv::Size size;
        const cv::Mat transform = Perspective(picture, found, size, trim);
        if (transform.empty())
            return false;
        page = Straighten(picture, transform, size);
        return true;
    }
    // For a page that was found: see CCutPage::GetCutPerspectiveTransform.
    static cv::Mat Perspective(const cv::Mat &picture, const cv::RotatedRect &page, cv::Size &size,
                               int trim)
    {
        return CCutPage().GetCutPerspectiveTransform(picture, page, size, kThresholdFactor,
                                                     kMedianSize, kKernelSize, trim, kScale);
    }
};
