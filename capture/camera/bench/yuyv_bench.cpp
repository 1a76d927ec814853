// How fast raw camera frames become pictures, beside OpenCV's own conversion.

#include "capture/camera/device/image_buffer.h"

#include <benchmark/benchmark.h>
#include <opencv2/imgproc.hpp>
#include <vector>

namespace
{

constexpr int kWidth = 1920;
constexpr int kHeight = 1080;

ImageBuffer MakeFrame()
{
    cv::Mat noise(kHeight, kWidth, CV_8UC2);
    cv::randu(noise, 0, 255);
    ImageBuffer frame;
    frame.SaveData(noise.data, kWidth * kHeight * 2);
    frame.width = kWidth;
    frame.height = kHeight;
    return frame;
}

void ConvertYuyv(benchmark::State &state)
{
    const ImageBuffer frame = MakeFrame();
    for (auto _ : state)
        benchmark::DoNotOptimize(YUYV2Mat(frame));
}
BENCHMARK(ConvertYuyv)->UseRealTime()->Unit(benchmark::kMillisecond);

void ConvertYuyvWithOpenCv(benchmark::State &state)
{
    const ImageBuffer frame = MakeFrame();
    const cv::Mat raw(kHeight, kWidth, CV_8UC2, frame.data);
    for (auto _ : state) {
        cv::Mat picture;
        cv::cvtColor(raw, picture, cv::COLOR_YUV2BGR_YUY2);
        benchmark::DoNotOptimize(picture);
    }
}
BENCHMARK(ConvertYuyvWithOpenCv)->UseRealTime()->Unit(benchmark::kMillisecond);

} // namespace
