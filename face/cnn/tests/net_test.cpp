#include "face/cnn/net.h"

#include "face/cnn/network_record.h"
#include "face/cnn/tests/random_values.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

using testing::ElementsAre;
using testing::HasSubstr;

namespace
{

using Values = std::vector<float>;

void SetInput(Net<float> &net, const Values &values)
{
    std::copy(values.begin(), values.end(), net.input_blobs()[0]->mutable_cpu_data());
}

Values ValuesOf(const Blob<float> &blob)
{
    return {blob.cpu_data(), blob.cpu_data() + blob.count()};
}

// What the runtime says while something is done.
template <typename Action>
std::string Messages(Action action)
{
    testing::internal::CaptureStdout();
    action();
    return testing::internal::GetCapturedStdout();
}

} // namespace

TEST(NetTest, OutputsAreWhatNobodyTookInTheOrderOfTheirNames)
{
    NetworkRecord record("n", {1, 1, 1, 2});
    record.Split("data", {"x", "b", "c"});
    record.Add(LayerType::AbsVal, {"x"}, {"a"}); // made last, named first
    Net<float> net(record.Structure());
    ASSERT_TRUE(net.usable());
    EXPECT_THAT(net.output_blob_indices(), ElementsAre(4, 2, 3));
    SetInput(net, {-1, 2});
    EXPECT_THAT(ValuesOf(*net.ForwardExtract()[0]), ElementsAre(1, 2));
    EXPECT_EQ(net.blob_by_name("c"), net.blobs()[3]);
    EXPECT_EQ(net.blob_by_name("nobody"), nullptr);
    EXPECT_EQ(net.layer_by_name("make_a"), net.layers()[1]);
}

// The layer leaves the second one alone.
TEST(NetTest, TakesALayerWithATopTooManyUnlessThatIsRead)
{
    NetworkRecord record("n", {1, 1, 1, 2});
    record.Add(LayerType::AbsVal, {"data"}, {"a", "surplus"});
    Net<float> net(record.Structure());
    ASSERT_TRUE(net.usable());
    SetInput(net, {-1, 2});
    EXPECT_THAT(net.ForwardExtract(), ElementsAre(net.blob_by_name("a").get()));
    EXPECT_THAT(ValuesOf(*net.output_blobs()[0]), ElementsAre(1, 2));
    record.Add(LayerType::Power, {"surplus"}, {"b"});
    EXPECT_FALSE(Net<float>(record.Structure()).usable());
}

TEST(NetTest, WorksInPlaceWhereNamesAreEqual)
{
    NetworkRecord record("n", {1, 1, 1, 2});
    record.Add(LayerType::AbsVal, {"data"}, {"data"});
    Net<float> net(record.Structure());
    EXPECT_EQ(net.blobs().size(), 1u);
    EXPECT_EQ(net.output_blobs(), net.input_blobs());

    NetworkRecord normalized("n", {1, 2, 1, 1}); // a blob of two axes gets four
    normalized.Product("data", "a", 2, {1, 0, 0, 1}, {0, 0});
    normalized.Add(LayerType::BN, {"a"}, {"a"});
    EXPECT_TRUE(Net<float>(normalized.Structure()).usable());
}

TEST(NetTest, BindsABlobThatIsTakenTwiceAndSaysSo)
{
    NetworkRecord record("n", {1, 1, 1, 2});
    record.Add(LayerType::AbsVal, {"data"}, {"a"});
    record.Add(LayerType::Power, {"a"}, {"b"}).powerModel.scale = 2;
    record.Add(LayerType::Power, {"a"}, {"c"}).powerModel.scale = 3;
    record.Add(LayerType::Power, {"nobody"}, {"d"}).powerModel.scale = 4; // falls back to the input
    std::unique_ptr<Net<float>> net;
    EXPECT_EQ(Messages([&] { net = std::make_unique<Net<float>>(record.Structure()); }),
              "LOG FATAL Unknown blob input a (at index 0) to layer 2"
              "LOG FATAL Unknown blob input nobody (at index 0) to layer 3");
    SetInput(*net, {-1, 2});
    net->ForwardExtract();
    EXPECT_THAT(ValuesOf(*net->blob_by_name("c")), ElementsAre(3, 6));
    EXPECT_THAT(ValuesOf(*net->blob_by_name("d")), ElementsAre(-4, 8));
}

TEST(NetTest, RefusesWhatCanNotRun)
{
    struct
    {
        const char *message;
        std::function<void(NetworkRecord &)> build;
    } const cases[] = {
        {"LOG ERROR Unknown LayerType.", [](auto &record) { record.Add(7, {"data"}, {"a"}); }},
        {"LOG FATAL Duplicate blobs produced by multiple sources.",
         [](auto &record) {
             record.Split("data", {"a", "b"});
             record.Add(LayerType::AbsVal, {"b"}, {"a"});
         }},
        {"Check failed: ExactNumBottomBlobs() == bottom.size() AbsVal Layer takes 1 bottom blob(s) "
         "as input.",
         [](auto &record) { record.Add(LayerType::AbsVal, {}, {"a"}); }},
        {"Filter dimensions cannot be zero.",
         [](auto &record) { record.Add(LayerType::Convolution, {"data"}, {"a"}); }},
        {"Stride dimensions cannot be zero.",
         [](auto &record) {
             ConvolutionModel &param =
                 record.Add(LayerType::Convolution, {"data"}, {"a"}).conv_param;
             param.num_output = param.kernel_h = param.kernel_w = 1;
             param.stride_w = 0;
         }},
        {"A layer that works in place has to keep the shape.",
         [](auto &record) {
             record.Split("data", {"a", "b"});
             record.Add(LayerType::Concat, {"a", "b"}, {"a"});
         }},
        // As read from a file, where this layer has no block.
        {"Filter dimensions cannot be zero.",
         [](auto &record) { record.Add(LayerType::Im2col, {"data"}, {"a"}).conv_param = {}; }},
    };
    for (const auto &[message, build] : cases) {
        NetworkRecord record("n", {1, 4, 4, 4});
        build(record);
        EXPECT_THAT(Messages([&] {
                        Net<float> net(record.Structure());
                        EXPECT_FALSE(net.usable());
                        net.Reshape();
                        net.ForwardExtract(); // does nothing
                        EXPECT_TRUE(net.failed());
                    }),
                    HasSubstr(message));
    }
}

TEST(NetTest, TakesTrainedValuesByLayerName)
{
    NetworkRecord record("n", {1, 2, 1, 1});
    record.Product("data", "a", 1, {3, 4}, {5});
    record.Product("a", "b", 1, {2}, {0});
    NetworkRecord other("m", {1, 2, 1, 1});
    other.Product("data", "nobody", 1, {7, 7}, {7});
    other.Product("data", "a", 1, {30, 40}, {50});

    Net<float> net(record.Structure());
    SetInput(net, {1, 10});
    EXPECT_THAT(ValuesOf(*net.ForwardExtract()[0]), ElementsAre(0)); // nothing learned yet
    net.CopyTrainedLayersFrom(record.Weights());
    EXPECT_THAT(ValuesOf(*net.ForwardExtract()[0]), ElementsAre(2 * 48));
    net.CopyTrainedLayersFrom(other.Weights());
    EXPECT_THAT(ValuesOf(*net.ForwardExtract()[0]), ElementsAre(2 * 480));

    Net<float> twin(record.Structure());
    twin.ShareTrainedLayersWith(net);
    SetInput(twin, {1, 10});
    EXPECT_THAT(ValuesOf(*twin.ForwardExtract()[0]), ElementsAre(2 * 480));
    net.layers()[1]->blobs()[0]->mutable_cpu_data()[0] = 1;
    EXPECT_THAT(ValuesOf(*twin.ForwardExtract()[0]), ElementsAre(480));
}

TEST(NetTest, EndsAPassWhoseValuesDoNotFit)
{
    NetworkRecord record("n", {1, 2, 3, 3});
    record.Convolution("data", "a", {2, 2, 3}, RandomValues(36), RandomValues(2));
    record.Add(LayerType::Power, {"a"}, {"b"}).powerModel.shift = 1;
    NetworkRecord smaller("n", {1, 2, 3, 3});
    smaller.Convolution("data", "a", {1, 2, 3}, RandomValues(18), RandomValues(1));

    Net<float> net(record.Structure());
    net.CopyTrainedLayersFrom(smaller.Weights());
    EXPECT_THAT(Messages([&] { net.ForwardExtract(); }), HasSubstr("Check failed: "));
    EXPECT_TRUE(net.failed());
    EXPECT_THAT(ValuesOf(*net.output_blobs()[0]), ElementsAre(0, 0)); // the next layer didn't run
    net.CopyTrainedLayersFrom(record.Weights());
    net.ForwardExtract();
    EXPECT_FALSE(net.failed());

    net.input_blobs()[0]->Reshape(1, 3, 3, 3); // another number of channels
    net.Reshape();
    net.ForwardExtract();
    EXPECT_TRUE(net.failed());
    net.input_blobs()[0]->Reshape(1, 2, 2, 3); // too small for the kernel
    net.Reshape();
    net.ForwardExtract();
    EXPECT_TRUE(net.failed());
    net.input_blobs()[0]->Reshape(2, 2, 4, 3);
    net.Reshape();
    net.ForwardExtract();
    EXPECT_FALSE(net.failed());
    EXPECT_THAT(net.output_blobs()[0]->shape(), ElementsAre(2, 2, 2, 1));
}

TEST(NetTest, KeepsItsSizesUntilItIsReshaped)
{
    NetworkRecord record("n", {1, 1, 1, 2});
    record.Add(LayerType::AbsVal, {"data"}, {"a"});
    Net<float> net(record.Structure());
    net.input_blobs()[0]->Reshape(1, 1, 100, 100);
    SetInput(net, Values(10000, -3));
    EXPECT_THAT(ValuesOf(*net.ForwardExtract()[0]), ElementsAre(3, 3));
    net.Reshape();
    EXPECT_EQ(net.ForwardExtract()[0]->count(), 10000);
}

TEST(NetTest, RunsPartsOfItself)
{
    NetworkRecord record("n", {1, 1, 1, 1});
    record.Add(LayerType::Power, {"data"}, {"a"}).powerModel.shift = 1;
    record.Add(LayerType::Power, {"a"}, {"b"}).powerModel.shift = 10;
    Net<float> net(record.Structure());
    net.blob_by_name("a")->mutable_cpu_data()[0] = 5;
    net.ForwardFrom(1);
    EXPECT_EQ(net.blob_by_name("b")->cpu_data()[0], 15);
    net.ForwardTo(0);
    EXPECT_EQ(net.blob_by_name("a")->cpu_data()[0], 1);
    EXPECT_EQ(net.blob_by_name("b")->cpu_data()[0], 15);
    EXPECT_EQ(Messages([&] { net.ForwardFromTo(-1, 2); }),
              "Check failed: start >= 0 Check failed: end < layers_.size() ");
}
