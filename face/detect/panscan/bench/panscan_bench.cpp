// The search of a group photograph with one thread and with several.

#include "face/detect/panscan/panscan.h"
#include "face/detect/testpictures/group_photograph.h"

#include <benchmark/benchmark.h>

namespace
{

void PanScan(benchmark::State &state, decltype(&FaceDetectFrontal) search)
{
    const cv::Mat picture = testpictures::GroupPhotograph();
    std::vector<cv::Rect> faces;
    for (auto _ : state)
        search(faces, picture, 1.1f, 3, 24, 0, static_cast<int>(state.range(0)), 0, 0);
}

#define SEARCH(search)                                                                             \
    BENCHMARK_CAPTURE(PanScan, search, search)                                                     \
        ->ArgName("parallel")                                                                      \
        ->Arg(0)                                                                                   \
        ->Arg(1)                                                                                   \
        ->UseRealTime()                                                                            \
        ->Unit(benchmark::kMillisecond)
SEARCH(FaceDetectFrontal);
SEARCH(FaceDetectMultiview);
SEARCH(FaceDetectMultiviewReinforce);

} // namespace
