#include "capture/imaging/basics/resample.h"

#include <gtest/gtest.h>
#include <opencv2/imgproc.hpp>

// The library's own cubic interpolation is the measure: print has to stay as sharp.
TEST(ResampleTest, GivesWhatCubicInterpolationGives)
{
    for (const int channels : {1, 3, 4})
        for (const double turn : {0.0, 3.0, -12.0, 45.0}) {
            cv::Mat source(400, 700, CV_8UC(channels));
            cv::RNG(7).fill(source, cv::RNG::UNIFORM, 0, 256);
            cv::GaussianBlur(source, source, {}, 1.5);
            cv::normalize(source, source, 0, 255, cv::NORM_MINMAX);
            cv::Matx33d toSource = cv::Matx33d::eye();
            cv::getRotationMatrix2D({350, 200}, turn, 1.05)
                .copyTo(cv::Mat(toSource, false).rowRange(0, 2));
            toSource(2, 0) = 3e-5; // a tilted page

            cv::Mat expected;
            cv::warpPerspective(source, expected, toSource, {650, 380},
                                cv::INTER_CUBIC | cv::WARP_INVERSE_MAP);
            const cv::Mat resampled = Resample(source, toSource, {650, 380}, 0);
            const cv::Rect inside(250, 120, 200, 140);
            EXPECT_LT(cv::norm(expected(inside), resampled(inside), cv::NORM_INF), 20)
                << channels << " channels, turned by " << turn;
            EXPECT_LT(cv::norm(expected(inside), resampled(inside), cv::NORM_L1) /
                          (inside.area() * channels),
                      1)
                << channels << " channels, turned by " << turn;
        }
}
