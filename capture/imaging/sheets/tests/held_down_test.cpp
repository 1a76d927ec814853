#include "capture/imaging/sheets/held_down.h"

#include <gtest/gtest.h>
#include <opencv2/imgproc.hpp>

namespace
{

const cv::Rect kPage(150, 60, 350, 300);

// Whether that part of a photograph, painted black, is taken for a weight on the page.
bool IsWeight(cv::Rect black)
{
    cv::Mat photo(420, 600, CV_8UC3, cv::Scalar(120, 118, 115));
    photo(kPage).setTo(cv::Scalar(235, 240, 242));
    photo(black).setTo(cv::Scalar(36, 34, 34));
    cv::Mat mapped = cv::Mat::zeros(photo.size(), CV_32F);
    mapped(kPage).setTo(1);
    const cv::Mat found = pagecam::FindHandsAndWeights(photo, mapped);
    return found.at<uchar>((black.tl() + black.br()) / 2) > 0;
}

} // namespace

TEST(HeldDown, AWeightLiesOverTheEdgeAndAPhotographEndsThere)
{
    EXPECT_TRUE(IsWeight({125, 100, 40, 180}));
    EXPECT_FALSE(IsWeight({147, 100, 150, 180})); // known to a few pixels
    EXPECT_FALSE(IsWeight({250, 150, 100, 100}));
    EXPECT_FALSE(IsWeight({0, 0, 600, 40})); // a black desk
}
