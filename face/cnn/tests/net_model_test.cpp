#include "face/cnn/net_model.h"

#include "face/cnn/embedder/yv_extractor.h"
#include "face/cnn/network_record.h"
#include "face/cnn/tests/random_values.h"
#include "face/cnn/tests/temporary_stream.h"

#include <cstring>
#include <gtest/gtest.h>
#include <random>
#include <vector>

namespace
{

// Of each kind of layer one, though they make no network together.
NetworkRecord EveryKindOfLayer()
{
    NetworkRecord record("every kind", {1, 3, 4, 5});
    for (int type = 2; type <= 51; ++type) {
        record.Add(type, {"data", "more"}, {"top" + std::to_string(type), "b", "c"});
        if (type % 2)
            record.AddValues({2, 3}, RandomValues(6));
        if (type % 4 == 0)
            record.AddValues({1}, {static_cast<float>(type)});
    }
    return record;
}

std::string Written(const NetModel &model)
{
    TemporaryStream stream;
    EXPECT_EQ(WriteModelBinary(stream, model), kModelDone);
    return stream.Content();
}

// Reads a record of the bytes and releases it.
int ReadResult(const std::string &bytes)
{
    TemporaryStream stream(bytes);
    NetModel model;
    const int result = LoadModelBinary(stream, model);
    ReleaseNetModel(model);
    return result;
}

// Two small networks that work, of the layers that ours have and of the others.
NetworkRecord UsualLayers()
{
    NetworkRecord record("usual", {1, 3, 8, 8});
    record.Convolution("data", "a", {4, 3, 3, 1, 1}, RandomValues(108), RandomValues(4));
    record.Rectifier("a", RandomValues(4));
    record.MaximumPooling("a", "b", 2, 2);
    record.Convolution("b", "c", {4, 1, 3, 1, 1, 4}, RandomValues(36), RandomValues(4));
    record.Split("c", {"d", "e"});
    record.Sum({"d", "e"}, "f");
    record.Product("f", "g", 6, RandomValues(6 * 64), RandomValues(6));
    record.Softmax("g", "h");
    return record;
}

NetworkRecord OtherLayers()
{
    NetworkRecord record("others", {1, 3, 8, 8});
    ConvolutionModel &filter =
        record.Add(LayerType::ConvolutionDepthwise, {"data"}, {"a"}).conv_param;
    filter.num_output = 3;
    filter.kernel_h = filter.kernel_w = 3;
    record.AddValues({3, 1, 3, 3}, RandomValues(27));
    record.AddValues({3}, RandomValues(3));
    record.Add(LayerType::BN, {"a"}, {"a"});
    for (int i = 0; i < 4; ++i)
        record.AddValues({1, 3, 1, 1}, RandomValues(3, 1, 2));
    record.Add(LayerType::Insanity, {"a"}, {"a"});
    record.Add(LayerType::LRN, {"a"}, {"b"});
    record.Add(LayerType::MVN, {"b"}, {"c"});
    record.Add(LayerType::BatchNorm, {"c"}, {"c"});
    record.AddValues({3}, RandomValues(3));
    record.AddValues({3}, RandomValues(3, 1, 2));
    record.AddValues({1}, {1});
    record.Add(LayerType::Scale, {"c"}, {"c"});
    record.AddValues({3}, RandomValues(3));
    record.Add(LayerType::Slice, {"c"}, {"d", "e"}).sliceModel = {2, 0, 0};
    record.Add(LayerType::Concat, {"d", "e"}, {"f"}).concatModel.concat_dim = 1;
    record.Add(LayerType::Permute, {"f"}, {"g"}).permuteModel = {4, {0, 2, 3, 1}};
    record.Add(LayerType::Transpose, {"g"}, {"h"}).transposeModel = {4, {3, 0, 1, 2}};
    record.Add(LayerType::Reverse, {"h"}, {"i"}).reverseModel.axis = 2;
    record.Add(LayerType::Reshape, {"i"}, {"j"}).reshapeModel = {3, {3, -1, 4, 0}, 0, -1};
    record.Add(LayerType::Lstm, {"j"}, {"k"}).lstmModel.num_output = 2;
    record.AddValues({8, 4}, RandomValues(32));
    record.AddValues({8, 2}, RandomValues(16));
    record.AddValues({8}, RandomValues(8));
    record.Add(LayerType::ArgMax, {"k"}, {"l"}).argMaxModel.top_k = 2;
    record.Add(LayerType::Flatten, {"l"}, {"m"});
    return record;
}

} // namespace

TEST(NetModelTest, ReadsBackWhatItWrote)
{
    NetworkRecord record = EveryKindOfLayer();
    const std::string first = Written(record.Weights());
    TemporaryStream stream(first + "rest");
    NetModel model;
    ASSERT_EQ(LoadModelBinary(stream, model), kModelDone);
    EXPECT_EQ(std::fgetc(stream), 'r'); // the stream stands behind the record
    EXPECT_EQ(model.layersNumber, 50);
    EXPECT_STREQ(model.layers[2].tops[2], "c");
    EXPECT_EQ(model.layers[2].conv_param.stride_h, 1);
    EXPECT_EQ(model.layers[2].poolModel.stride_h, 0); // only its own block is stored
    EXPECT_EQ(Written(model), first);
    ReleaseNetModel(model);
}

TEST(NetModelTest, LiesInTheFileAsOtherProgramsExpect)
{
    NetworkRecord record("abcde", {1, 3, 4, 5});
    record.Add(LayerType::PReLU, {"x"}, {"yz"}).preluModel.channel_shared = true;
    std::string expected = "\5\x9e\x9d\x9c\x9b\x9a\4\x9b\x9e\x8b\x9e"; // names with all bits turned
    const auto number = [&expected](int32_t value) {
        expected.append(reinterpret_cast<const char *>(&value), 4);
    };
    for (int extent : {1, 3, 4, 5})
        number(extent);
    number(0x3f800000); // scale 1
    number(1);
    expected += "\7\x92\x9e\x94\x9a\xa0\x86\x85"; // make_yz
    number(1);
    expected += "\2\x86\x85";
    number(1);
    expected += "\1\x87";
    number(42);
    expected += '\1'; // this block is a single byte
    number(0);
    EXPECT_EQ(Written(record.Structure()), expected);
}

TEST(NetModelTest, RefusesARecordThatIsCutShort)
{
    NetworkRecord record = EveryKindOfLayer();
    const std::string whole = Written(record.Weights());
    const size_t shortest = 1 + 10 + 1 + 4 + 16; // names and input shape may stand alone
    for (size_t size = 0; size < whole.size(); ++size)
        ASSERT_EQ(ReadResult(whole.substr(0, size)),
                  size == shortest ? kModelDone : kModelBadRecord)
            << size;
}

TEST(NetModelTest, RefusesCountsThatDoNotFit)
{
    NetworkRecord record("n", {1, 1, 1, 1});
    record.Add(LayerType::ReLU, {"b"}, {"t"});
    record.AddValues({2}, {1, 2});
    const std::string good = Written(record.Weights());
    ASSERT_EQ(ReadResult(good), kModelDone);
    const size_t layers = 2 + 5 + 16 + 4, name = layers + 4, tops = name + 7, bottoms = tops + 6;
    const size_t blobs = bottoms + 6 + 4 + 4, extents = blobs + 4;
    struct
    {
        size_t place;
        int32_t value;
    } const cases[] = {{layers, -1},  {layers, 1 << 30},  {tops, 9},
                       {tops, -1},    {bottoms, 9},       {blobs, 1 << 30},
                       {extents, -1}, {extents, 1 << 30}, {extents, 3}};
    for (const auto &[place, value] : cases) {
        std::string bad = good;
        std::memcpy(&bad[place], &value, 4);
        EXPECT_EQ(ReadResult(bad), kModelBadRecord) << place << " " << value;
    }
    std::string longName = good;
    longName[name] = '\x40'; // 64 letters leave no room for the closing zero
    EXPECT_EQ(ReadResult(longName + std::string(100, 'x')), kModelBadRecord);
    EXPECT_EQ(LoadModelBinary(nullptr, *std::make_unique<NetModel>()), kModelNoStream);
}

TEST(NetModelTest, CountsValuesByTheirExtents)
{
    NetworkRecord record("n", {1, 1, 1, 1});
    record.Add(LayerType::ReLU, {"b"}, {"t"});
    record.AddValues({2}, {1, 2});
    std::string bytes = Written(record.Weights());
    bytes[bytes.size() - 12] = 99; // the count that is stored beside them
    TemporaryStream stream(bytes);
    NetModel model;
    ASSERT_EQ(LoadModelBinary(stream, model), kModelDone);
    EXPECT_EQ(model.layers[0].blobs[0].dataSize, 2);
    EXPECT_EQ(model.layers[0].blobs[0].data[1], 2);
    ReleaseNetModel(model);
}

TEST(NetModelTest, ReadsFromMemoryWithoutLeavingIt)
{
    // In memory names stand as they are.
    std::string bytes = "\1n\4data";
    const int32_t numbers[] = {1, 3, 4, 5, 0x40000000, 1}; // shape, scale 2, one layer
    bytes.append(reinterpret_cast<const char *>(numbers), sizeof(numbers));
    const int32_t layer[] = {0, 0, 18, 0x3f000000, 0}; // no tops, no bottoms, ReLU with slope 0.5
    bytes += "\1r";
    bytes.append(reinterpret_cast<const char *>(layer), sizeof(layer));
    for (size_t size = 0; size <= bytes.size(); ++size) {
        const std::vector<unsigned char> exact(bytes.begin(), bytes.begin() + size);
        const unsigned char *cursor = exact.data(), *const end = cursor + size;
        NetModel model = {};
        const int result = LoadModelBuffer(&cursor, end, model);
        if (size == bytes.size()) {
            ASSERT_EQ(result, kModelDone);
            EXPECT_EQ(cursor, end);
            EXPECT_STREQ(model.layers[0].name, "r");
            EXPECT_EQ(model.layers[0].reluModel.negative_slope, 0.5f);
        } else if (size != 2 + 5 + 16) {
            ASSERT_NE(result, kModelDone) << size;
        }
        ReleaseNetModel(model);
    }
}

TEST(NetModelTest, MeanFiles)
{
    float values[] = {1, 2, 3, 4, 5, 6};
    BlobModel mean{1, 3, 1, 2, 6, values}, read;
    TemporaryStream stream;
    ASSERT_EQ(WriteMeanfileBinary(stream, mean), kModelDone);
    std::rewind(stream);
    ASSERT_EQ(LoadMeanfileBinary(stream, read), kModelDone);
    EXPECT_EQ(std::vector<float>(read.data, read.data + 6), std::vector<float>(values, values + 6));
    ReleaseBlobModel(read);

    TemporaryStream none;
    EXPECT_EQ(WriteMeanfileBinary(none, BlobModel{}), 255);
    EXPECT_EQ(none.Content(), std::string(1, '\0'));
    std::rewind(none);
    EXPECT_EQ(LoadMeanfileBinary(none, read), kModelNoMean);
    EXPECT_EQ(LoadMeanfileBinary(none, read), kModelBadRecord); // at the end
}

// Whatever stands in a file, nothing but its own values is read and written: meant to run under the
// address sanitizer too.
void ExpectDamageDoesNoHarm(NetworkRecord record)
{
    TemporaryStream file;
    record.Write(file);
    const std::string good = file.Content();
    const size_t structure = Written(record.Structure()).size();
    const std::vector<unsigned char> image(50000, 100);
    std::mt19937 random(7);
    int refused = 0, worked = 0;
    testing::internal::CaptureStdout(); // the runtime has much to say
    for (int i = 0; i < 10000; ++i) {
        std::string bad = good;
        // Most bytes are values, which may be anything: the structure before them is what counts.
        const size_t range = i % 4 ? structure : bad.size();
        for (int k = 0; k <= i % 3 && i > 0; ++k)
            bad[random() % range] = static_cast<char>(random());
        if (i % 10 == 9)
            bad.resize(random() % bad.size());
        TemporaryStream stream(bad);
        void *extractor = YvExtractorInitF(stream, 0);
        refused += !extractor;
        ASSERT_TRUE(extractor || i > 0) << testing::internal::GetCapturedStdout();
        int shape[3] = {};
        YvExtractorGetShape(extractor, shape);
        const double pixels = 1.0 * shape[0] * shape[1];
        const int size = YvExtractorGetDim(extractor);
        // Larger ones may work too, but take long.
        if (pixels > 0 && pixels * 3 <= image.size() && size < 10000) {
            std::vector<float> feature(size);
            const int result = YvExtractFeature(extractor, image.data(), shape[0], shape[1],
                                                shape[2], feature.data());
            worked += result == 0;
            EXPECT_TRUE(result == 0 || i > 0) << "the undamaged file";
        }
        YvExtractorRelease(&extractor);
    }
    testing::internal::GetCapturedStdout();
    EXPECT_GT(refused, 1000);
    EXPECT_GT(worked, 1000);
}

TEST(DamagedFile, OfUsualLayersDoesNoHarm)
{
    ExpectDamageDoesNoHarm(UsualLayers());
}

TEST(DamagedFile, OfOtherLayersDoesNoHarm)
{
    ExpectDamageDoesNoHarm(OtherLayers());
}
