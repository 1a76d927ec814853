#include "face/cnn/net_records.h"
#include "face/cnn/network_record.h"
#include "face/cnn/tests/opencv_network.h"
#include "face/cnn/tests/random_values.h"

#include <gtest/gtest.h>

#include <functional>

namespace
{

// A network of one or a few layers, from "data" to "result".
struct LayerCase
{
    const char *name;
    std::vector<int> input;
    std::function<void(NetworkRecord &)> build;
};

void PrintTo(const LayerCase &layer, std::ostream *stream)
{
    *stream << layer.name;
}

std::function<void(NetworkRecord &)> Convolution(NetworkRecord::Kernel kernel)
{
    return [kernel](NetworkRecord &record) {
        record.Convolution(
            "data", "result", kernel,
            RandomValues(size_t(kernel.outputs) * kernel.inputs * kernel.size * kernel.size),
            RandomValues(kernel.outputs));
    };
}

std::function<void(NetworkRecord &)> Pooling(PoolModel settings)
{
    return [settings](NetworkRecord &record) {
        record.Add(LayerType::Pooling, {"data"}, {"result"}).poolModel = settings;
    };
}

std::function<void(NetworkRecord &)> Plain(int type)
{
    return [type](NetworkRecord &record) { record.Add(type, {"data"}, {"result"}); };
}

// One layer that takes the input and its absolute values.
std::function<void(NetworkRecord &)> Joining(int type, std::function<void(LayerModel &)> settings)
{
    return [=](NetworkRecord &record) {
        record.Split("data", {"a", "b"});
        record.Add(LayerType::AbsVal, {"b"}, {"positive"});
        settings(record.Add(type, {"a", "positive"}, {"result"}));
    };
}

PoolModel Pool(int method, int kernel, int stride, int pad, bool global = false)
{
    return {method, kernel, kernel, stride, stride, pad, pad, global, {}};
}

const std::vector<int> kImages{2, 6, 9, 11};

const LayerCase kCases[] = {
    {"Convolution", kImages, Convolution({5, 6, 3, 1, 1})},
    {"ConvolutionOfOnePixelKernels", {3, 6, 9, 11}, Convolution({7, 6, 1})},
    {"ConvolutionWithStride", kImages, Convolution({18, 6, 4, 2, 1})},
    {"ConvolutionWithWideMargin", kImages, Convolution({4, 6, 5, 3, 4})},
    {"ConvolutionInGroups", kImages, Convolution({4, 3, 3, 1, 0, 2})},
    {"ConvolutionByChannel", kImages, Convolution({6, 1, 3, 1, 1, 6})},
    {"ConvolutionByChannelWithStride", kImages, Convolution({6, 1, 4, 2, 1, 6})},
    {"ConvolutionOfWideImages", {1, 3, 60, 130}, Convolution({8, 3, 3, 1, 1})},
    {"ConvolutionOfManySmallImages", {40, 6, 3, 3}, Convolution({5, 6, 2})},
    {"MaximumPooling", kImages, Pooling(Pool(0, 3, 2, 0))},
    {"MaximumPoolingWithMargin", kImages, Pooling(Pool(0, 3, 2, 1))},
    {"MeanPooling", kImages, Pooling(Pool(1, 2, 2, 0))},
    {"MeanPoolingWithMargin", kImages, Pooling(Pool(1, 3, 2, 1))},
    {"MeanOfEverything", kImages, Pooling(Pool(1, 0, 1, 0, true))},
    {"InnerProduct", kImages,
     [](NetworkRecord &record) {
         record.Product("data", "result", 13, RandomValues(13 * 6 * 9 * 11), RandomValues(13));
     }},
    {"PReLU", kImages,
     [](NetworkRecord &record) {
         record.Add(LayerType::PReLU, {"data"}, {"result"});
         record.AddValues({6}, RandomValues(6));
     }},
    {"ReLU", kImages,
     [](NetworkRecord &record) {
         record.Add(LayerType::ReLU, {"data"}, {"result"}).reluModel.negative_slope = 0.2f;
     }},
    {"BNLL", kImages, Plain(LayerType::BNLL)},
    {"Sigmoid", kImages, Plain(LayerType::Sigmoid)},
    {"TanH", kImages, Plain(LayerType::TanH)},
    {"AbsVal", kImages, Plain(LayerType::AbsVal)},
    {"ELU", kImages, Plain(LayerType::ELU)},
    {"Softmax", kImages, Plain(LayerType::Softmax)},
    {"Flatten", kImages, Plain(LayerType::Flatten)},
    {"Power", kImages,
     [](NetworkRecord &record) {
         record.Add(LayerType::Power, {"data"}, {"result"}).powerModel = {2, 0.5f, 3};
     }},
    {"Exp", kImages,
     [](NetworkRecord &record) {
         record.Add(LayerType::Exp, {"data"}, {"result"}).expModel = {2, 0.5f, 3};
     }},
    {"LRNAcrossChannels", kImages,
     [](NetworkRecord &record) {
         record.Add(LayerType::LRN, {"data"}, {"result"}).lrnModel = {5, 2, 0.6f, 0, 1.5f};
     }},
    {"LRNWithinAChannel", kImages,
     [](NetworkRecord &record) {
         record.Add(LayerType::LRN, {"data"}, {"result"}).lrnModel = {3, 2, 0.6f, 1, 1};
     }},
    {"MVN", kImages, Plain(LayerType::MVN)},
    {"MVNAcrossChannels", kImages,
     [](NetworkRecord &record) {
         record.Add(LayerType::MVN, {"data"}, {"result"}).mvnModel.across_channels = true;
     }},
    {"MVNMeanOnly", kImages,
     [](NetworkRecord &record) {
         record.Add(LayerType::MVN, {"data"}, {"result"}).mvnModel.normalize_variance = false;
     }},
    {"BatchNorm", kImages,
     [](NetworkRecord &record) {
         record.Add(LayerType::BatchNorm, {"data"}, {"result"});
         record.AddValues({6}, RandomValues(6));
         record.AddValues({6}, RandomValues(6, 1, 2));
         record.AddValues({1}, {2});
     }},
    {"Scale", kImages,
     [](NetworkRecord &record) {
         record.Add(LayerType::Scale, {"data"}, {"result"}).scaleModel.bias_term = true;
         record.AddValues({6}, RandomValues(6));
         record.AddValues({6}, RandomValues(6, 1, 2));
     }},
    {"Permute", kImages,
     [](NetworkRecord &record) {
         record.Add(LayerType::Permute, {"data"}, {"result"}).permuteModel = {4, {0, 2, 3, 1}};
     }},
    {"Concat", kImages,
     Joining(LayerType::Concat, [](LayerModel &layer) { layer.concatModel.concat_dim = 1; })},
    {"ConcatOfRows", kImages,
     Joining(LayerType::Concat, [](LayerModel &layer) { layer.concatModel.concat_dim = 3; })},
    {"Product", kImages,
     Joining(LayerType::Eltwise, [](LayerModel &layer) { layer.eltwiseModel.operation = 0; })},
    {"Sum", kImages,
     Joining(LayerType::Eltwise, [](LayerModel &layer) { layer.eltwiseModel.operation = 1; })},
    {"Maximum", kImages,
     Joining(LayerType::Eltwise, [](LayerModel &layer) { layer.eltwiseModel.operation = 2; })},
};

template <typename Dtype>
void ExpectOutput(const NetModel &structure, const NetModel &weights, const cv::Mat &input,
                  const cv::Mat &expected)
{
    Net<Dtype> net(structure);
    net.CopyTrainedLayersFrom(weights);
    std::copy_n(input.ptr<float>(), input.total(), net.input_blobs()[0]->mutable_cpu_data());
    ASSERT_EQ(net.ForwardExtract().size(), 1u);
    ASSERT_FALSE(net.failed());
    const Blob<Dtype> &output = *net.output_blobs()[0];
    ASSERT_EQ(output.shape(), std::vector<int>(expected.size.p, expected.size.p + expected.dims));
    const double tolerance = 1e-5 * cv::norm(expected.reshape(1, 1), cv::NORM_INF);
    for (int i = 0; i < output.count(); ++i)
        ASSERT_NEAR(output.cpu_data()[i], expected.ptr<float>()[i], tolerance) << "value " << i;
}

} // namespace

class LayerTest : public testing::TestWithParam<LayerCase>
{
};

TEST_P(LayerTest, AgreesWithOpenCv)
{
    NetworkRecord record("one layer", GetParam().input);
    GetParam().build(record);
    const cv::Mat input(4, GetParam().input.data(), CV_32F);
    const std::vector<float> values = RandomValues(input.total(), -2, 2);
    std::copy(values.begin(), values.end(), cv::Mat(input).ptr<float>());

    cv::dnn::Net opencv = BuildWithOpenCv(record.Weights());
    opencv.setInput(input);
    const cv::Mat expected = opencv.forward().clone();
    ExpectOutput<float>(record.Structure(), record.Weights(), input, expected);
    ExpectOutput<double>(record.Structure(), record.Weights(), input, expected);
}

INSTANTIATE_TEST_SUITE_P(, LayerTest, testing::ValuesIn(kCases),
                         [](const auto &info) { return std::string(info.param.name); });
