// Our runtime beside OpenCV's on one thread: a convolution as deep networks have them, and the
// whole feature of one face.

#include "face/cnn/net_records.h"
#include "face/cnn/network_record.h"
#include "face/cnn/tests/opencv_network.h"

#include <benchmark/benchmark.h>

namespace
{

NetworkRecord OneConvolution()
{
    NetworkRecord record("one convolution", {1, 64, 56, 56});
    record.Convolution("data", "result", {64, 64, 3, 1, 1}, std::vector<float>(64 * 64 * 9, 0.01f),
                       std::vector<float>(64));
    return record;
}

void Run(benchmark::State &state, const NetModel &structure, const NetModel &weights)
{
    const auto net = NetRecords::Build(structure, weights);
    for (auto _ : state)
        benchmark::DoNotOptimize(net->ForwardExtract()[0]->cpu_data()[0]);
}

void RunWithOpenCv(benchmark::State &state, const NetModel &model)
{
    cv::setNumThreads(1);
    cv::dnn::Net net = BuildWithOpenCv(model);
    const cv::Mat input(4, model.inputShape, CV_32F, cv::Scalar(1));
    for (auto _ : state) {
        net.setInput(input);
        benchmark::DoNotOptimize(net.forward().data[0]);
    }
}

const NetRecords &Feature()
{
    static NetRecords records;
    static const bool read = [] {
        const std::unique_ptr<std::FILE, int (*)(std::FILE *)> file(
            std::fopen(FACE_MODELS "/model_feature192.bin", "rb"), std::fclose);
        return records.Read(file.get());
    }();
    CV_Assert(read);
    return records;
}

void Convolution(benchmark::State &state)
{
    NetworkRecord record = OneConvolution();
    Run(state, record.Structure(), record.Weights());
}
BENCHMARK(Convolution)->Unit(benchmark::kMillisecond);

void ConvolutionWithOpenCv(benchmark::State &state)
{
    RunWithOpenCv(state, OneConvolution().Weights());
}
BENCHMARK(ConvolutionWithOpenCv)->Unit(benchmark::kMillisecond);

void FaceFeature(benchmark::State &state)
{
    Run(state, Feature().structure(), Feature().weights());
}
BENCHMARK(FaceFeature)->Unit(benchmark::kMillisecond);

void FaceFeatureWithOpenCv(benchmark::State &state)
{
    RunWithOpenCv(state, Feature().weights());
}
BENCHMARK(FaceFeatureWithOpenCv)->Unit(benchmark::kMillisecond);

} // namespace
