// Our runtime beside OpenCV's on one thread: a convolution as deep networks have them, and the
// whole feature of one face.

#include "face/cnn/net_records.h"
#include "face/cnn/tests/opencv_network.h"

#include <benchmark/benchmark.h>

namespace
{

struct ConvolutionModelFile
{
    ConvolutionModelFile()
    {
        LayerSetDefault(layer);
        layer.layerType = 4;
        std::strcpy(layer.name, "convolution");
        std::strcpy(layer.bottoms[0], "data");
        std::strcpy(layer.tops[0], "result");
        layer.bottomsNumber = layer.topsNumber = 1;
        layer.conv_param.num_output = 64;
        layer.conv_param.kernel_h = layer.conv_param.kernel_w = 3;
        layer.conv_param.pad_h = layer.conv_param.pad_w = 1;
        layer.blobsNumber = 2;
        layer.blobs = blobs;
        std::strcpy(model.inputName, "data");
        model.layersNumber = 1;
        model.layers = &layer;
    }

    std::vector<float> weights = std::vector<float>(64 * 64 * 9, 0.01f),
                       bias = std::vector<float>(64);
    BlobModel blobs[2] = {{64, 64, 3, 3, 64 * 64 * 9, weights.data()},
                          {1, 1, 1, 64, 64, bias.data()}};
    LayerModel layer;
    NetModel model = {{}, {}, {1, 64, 56, 56}, 1, 0, nullptr};
};

void Run(benchmark::State &state, const NetModel &structure)
{
    Net<float> net(structure);
    for (auto _ : state)
        benchmark::DoNotOptimize(net.ForwardExtract()[0]->cpu_data()[0]);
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

const NetModel &Feature()
{
    static NetRecords records;
    static const bool read = [] {
        const std::unique_ptr<std::FILE, int (*)(std::FILE *)> file(
            std::fopen(FACE_MODELS "/model_feature192.bin", "rb"), std::fclose);
        return records.Read(file.get());
    }();
    CV_Assert(read);
    return records.weights();
}

void Convolution(benchmark::State &state)
{
    Run(state, ConvolutionModelFile().model);
}
BENCHMARK(Convolution)->Unit(benchmark::kMillisecond);

void ConvolutionWithOpenCv(benchmark::State &state)
{
    RunWithOpenCv(state, ConvolutionModelFile().model);
}
BENCHMARK(ConvolutionWithOpenCv)->Unit(benchmark::kMillisecond);

void FaceFeature(benchmark::State &state)
{
    Run(state, Feature());
}
BENCHMARK(FaceFeature)->Unit(benchmark::kMillisecond);

void FaceFeatureWithOpenCv(benchmark::State &state)
{
    RunWithOpenCv(state, Feature());
}
BENCHMARK(FaceFeatureWithOpenCv)->Unit(benchmark::kMillisecond);

} // namespace
