// How long faces take to find in 640 x 480 pixels on one core, small ones and larger ones.

#include "face/detect/testpictures/group_photograph.h"
#include "face/detect/triscan/yv_face_det_dl.h"

#include <benchmark/benchmark.h>
#include <opencv2/imgproc.hpp>

namespace
{

void FindFaces(benchmark::State &state)
{
    cv::setNumThreads(1);
    const int minSize = static_cast<int>(state.range(0));
    void *detector = nullptr;
    CV_Assert(YvFaceDetDLCreate(FACE_MODELS "/model_detect.bin", detector) == 0);
    // The same number of people, seen from near enough for the size that is asked for.
    const double scale = minSize / 30.0;
    cv::Mat picture = testpictures::GroupPhotograph();
    cv::resize(picture, picture, {}, scale, scale, cv::INTER_LINEAR);
    picture = picture(cv::Rect((picture.cols - 640) / 2, (picture.rows - 480) / 2, 640, 480));
    cv::cvtColor(picture, picture, cv::COLOR_GRAY2BGR);
    std::vector<cv::Rect> faces;
    for (auto _ : state) {
        faces.clear();
        CV_Assert(YvFaceDetDL(detector, faces, picture, 0.709f, minSize, 0, 0, 0, 0) == 0);
    }
    state.counters["faces"] = static_cast<double>(faces.size());
    YvFaceDetDLRelease(detector);
}
BENCHMARK(FindFaces)->ArgName("smallest")->Arg(20)->Arg(60)->Unit(benchmark::kMillisecond);

} // namespace
