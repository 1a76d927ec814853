// The search of a group photograph, beside OpenCV's classifier with the same cascade.

#include "face/detect/lbpscan/lbpscan.h"
#include "face/detect/testpictures/group_photograph.h"

#include <opencv2/objdetect.hpp>

#include <benchmark/benchmark.h>

namespace
{

void LbpScan(benchmark::State &state)
{
    const cv::Mat picture = testpictures::GroupPhotograph();
    const int parallel = static_cast<int>(state.range(0));
    cv::setNumThreads(parallel ? -1 : 1);
    void *handle = nullptr;
    YvFaceDetectFrontal_init(&handle);
    std::vector<cv::Rect> faces;
    for (auto _ : state)
        YvFaceDetectFrontal_inner(&handle, faces, picture, 1.1f, 3, 24, 0, parallel, 0, 0);
    YvFaceDetectFrontal_release(&handle);
}

void Library(benchmark::State &state)
{
    const cv::Mat picture = testpictures::GroupPhotograph();
    cv::setNumThreads(state.range(0) ? -1 : 1);
    cv::CascadeClassifier classifier("/usr/share/opencv4/lbpcascades/lbpcascade_frontalface.xml");
    std::vector<cv::Rect> faces;
    for (auto _ : state)
        classifier.detectMultiScale(picture, faces, 1.1f, 3, 0, {24, 24});
}

BENCHMARK(LbpScan)
    ->ArgName("parallel")
    ->Arg(0)
    ->Arg(1)
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);
BENCHMARK(Library)
    ->ArgName("parallel")
    ->Arg(0)
    ->Arg(1)
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

} // namespace
