#include "face/cnn/layer.h"

#include "face/cnn/layer_types.h"
#include "face/cnn/tests/random_values.h"

#include <functional>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

// Layers that other runtimes don't have, or define in another way.

using testing::ElementsAre;
using testing::FloatNear;
using testing::HasSubstr;
using testing::Pointwise;

namespace
{

using Values = std::vector<float>;

auto Near(const Values &values)
{
    return Pointwise(FloatNear(1e-4f), values);
}

// One layer with blobs of its own around it.
class OneLayer
{
public:
    explicit OneLayer(int type) : m_type(type) { LayerSetDefault(record); }

    OneLayer &Learned(const std::vector<int> &shape, const Values &values)
    {
        m_learned.push_back(values);
        m_shapes.push_back(shape);
        return *this;
    }

    // Sets the layer up at the first call, reshapes it and runs it.
    Values Run(const std::vector<int> &shape, const Values &values)
    {
        SetBlob(bottom, shape, values);
        if (!m_layer)
            SetUp();
        if (!m_layer->failed())
            m_layer->Reshape(m_bottoms, m_tops);
        if (!m_layer->failed())
            m_layer->Forward_cpu(m_bottoms, m_tops);
        if (m_layer->failed())
            return {};
        return {top.cpu_data(), top.cpu_data() + top.count()};
    }

    void Mark(const std::vector<int> &shape, const Values &values)
    {
        SetBlob(marks, shape, values);
        m_bottoms = {&bottom, &marks};
    }

    bool failed() const { return m_layer->failed(); }

    LayerModel record;
    Blob<float> bottom, marks, top;

private:
    static void SetBlob(Blob<float> &blob, const std::vector<int> &shape, const Values &values)
    {
        blob.Reshape(shape);
        ASSERT_EQ(blob.count(), static_cast<int>(values.size()));
        std::copy(values.begin(), values.end(), blob.mutable_cpu_data());
    }

    void SetUp()
    {
        std::vector<BlobModel> blobs;
        for (size_t i = 0; i < m_learned.size(); ++i) {
            std::vector<int> shape(4 - m_shapes[i].size(), 1);
            shape.insert(shape.end(), m_shapes[i].begin(), m_shapes[i].end());
            blobs.push_back({shape[0], shape[1], shape[2], shape[3],
                             static_cast<int32_t>(m_learned[i].size()), m_learned[i].data()});
        }
        record.layerType = m_type;
        record.blobsNumber = static_cast<int32_t>(blobs.size());
        record.blobs = blobs.data();
        m_layer = GetLayer<float>(record);
        m_layer->CheckBlobCounts(m_bottoms, m_tops);
        m_layer->LayerSetUp(m_bottoms, m_tops);
    }

    int m_type;
    std::vector<Values> m_learned;
    std::vector<std::vector<int>> m_shapes;
    std::unique_ptr<Layer<float>> m_layer;
    std::vector<Blob<float> *> m_bottoms{&bottom}, m_tops{&top};
};

template <typename Action>
std::string Messages(Action action)
{
    testing::internal::CaptureStdout();
    action();
    return testing::internal::GetCapturedStdout();
}

Values Counted(int count)
{
    Values values(count);
    for (int i = 0; i < count; ++i)
        values[i] = static_cast<float>(i);
    return values;
}

} // namespace

TEST(PermuteLayerTest, AxesThatAreNotNamedFollow)
{
    OneLayer layer(LayerType::Permute);
    layer.record.permuteModel = {1, {3}};
    EXPECT_THAT(layer.Run({1, 2, 2, 3}, Counted(12)),
                ElementsAre(0, 3, 6, 9, 1, 4, 7, 10, 2, 5, 8, 11));
    EXPECT_THAT(layer.top.shape(), ElementsAre(3, 1, 2, 2));
    layer.Run({2, 1, 1, 2}, Counted(4)); // the order stays, the extents follow
    EXPECT_THAT(layer.top.shape(), ElementsAre(2, 2, 1, 1));
}

TEST(PermuteLayerTest, TheOldOrderCopiesNothing)
{
    OneLayer layer(LayerType::Permute);
    layer.record.permuteModel = {4, {0, 1, 2, 3}};
    layer.Run({1, 2, 2, 3}, Counted(12));
    EXPECT_EQ(layer.top.cpu_data(), layer.bottom.cpu_data());
}

TEST(PermuteLayerTest, RefusesOrdersThatAreNone)
{
    const PermuteModel bad[] = {{2, {1, 1}}, {1, {4}}, {1, {-1}}, {9, {0, 0, 0, 0}}};
    for (const PermuteModel &param : bad) {
        OneLayer layer(LayerType::Permute);
        layer.record.permuteModel = param;
        EXPECT_THAT(Messages([&] {
                        layer.Run({1, 2, 2, 3}, Counted(12));
                    }),
                    HasSubstr("Check failed: num_axes_ == orders.size() "));
        EXPECT_TRUE(layer.failed());
    }
}

TEST(TransposeLayerTest, CopiesByItsMap)
{
    OneLayer layer(LayerType::Transpose);
    layer.record.transposeModel = {2, {1, 0}};
    EXPECT_THAT(layer.Run({2, 3}, Counted(6)), ElementsAre(0, 3, 1, 4, 2, 5));
    EXPECT_THAT(layer.top.shape(), ElementsAre(3, 2));
    EXPECT_THAT(Messages([&] {
                    layer.Run({1, 2, 3}, Counted(6));
                }),
                "Check failed: shape.size() == transpose_param_.dim_size "
                "the dimensions of the top blob and bottom blob must be equal.");
    EXPECT_TRUE(layer.failed());
}

TEST(TransposeLayerTest, RefusesAxesThatAreNone)
{
    for (int axis : {-1, 2}) {
        OneLayer layer(LayerType::Transpose);
        layer.record.transposeModel = {2, {axis, 0}};
        layer.Run({2, 3}, Counted(6));
        EXPECT_TRUE(layer.failed());
    }
}

TEST(ReverseLayerTest, TurnsOneAxisRound)
{
    const std::pair<int, Values> cases[] = {{0, {6, 7, 8, 9, 10, 11, 0, 1, 2, 3, 4, 5}},
                                            {1, {3, 4, 5, 0, 1, 2, 9, 10, 11, 6, 7, 8}},
                                            {2, {2, 1, 0, 5, 4, 3, 8, 7, 6, 11, 10, 9}}};
    for (const auto &[axis, expected] : cases) {
        OneLayer layer(LayerType::Reverse);
        layer.record.reverseModel.axis = axis;
        EXPECT_EQ(layer.Run({2, 2, 3}, Counted(12)), expected);
    }
    OneLayer layer(LayerType::Reverse);
    layer.record.reverseModel.axis = -1;
    EXPECT_THAT(Messages([&] {
                    layer.Run({2, 2, 3}, Counted(12));
                }),
                "Check failed: axis_ >= 0 axis must be greater than or equal to 0."
                "Check failed: axis_ < shape.size() axis must be less than bottom's dimension.");
}

TEST(DepthwiseLayerTest, EveryChannelHasItsKernel)
{
    OneLayer layer(LayerType::ConvolutionDepthwise);
    layer.record.conv_param.num_output = 7; // says nothing here
    layer.record.conv_param.kernel_h = layer.record.conv_param.kernel_w = 3;
    layer.record.conv_param.pad_h = layer.record.conv_param.pad_w = 1;
    layer.record.conv_param.stride_h = layer.record.conv_param.stride_w = 2;
    layer.Learned({2, 1, 3, 3}, {1, 1, 1, 1, 1, 1, 1, 1, 1, 0, 0, 0, 0, 2, 0, 0, 0, 0});
    layer.Learned({2}, {0, 100});
    Values input(18, 1);
    std::copy_n(Counted(9).begin(), 9, input.begin() + 9);
    EXPECT_THAT(layer.Run({1, 2, 3, 3}, input), ElementsAre(4, 4, 4, 4, 100, 104, 112, 116));
}

TEST(DepthwiseLayerTest, GroupsAreOnlyChecked)
{
    OneLayer layer(LayerType::ConvolutionDepthwise);
    layer.record.conv_param.kernel_h = layer.record.conv_param.kernel_w = 1;
    layer.record.conv_param.group = 2;
    EXPECT_EQ(
        Messages([&] {
            EXPECT_EQ(layer.Run({1, 3, 1, 1}, {1, 2, 3}), Values(3, 0));
        }),
        "Check failed: this->num_output_ > 0 Check failed: this->channels_ % this->group_ == 0 ");
    layer.Run({1, 4, 1, 1}, {1, 2, 3, 4}); // more channels than kernels
    EXPECT_TRUE(layer.failed());
}

TEST(InsanityLayerTest, DividesWhatIsBelowZero)
{
    OneLayer layer(LayerType::Insanity);
    EXPECT_THAT(layer.Run({1, 3}, {3, -7.2135f, 0}), Near({3, -1, 0}));
    OneLayer turned(LayerType::Insanity);
    turned.record.insanityModel = {10, 5};
    EXPECT_EQ(Messages([&] {
                  EXPECT_THAT(turned.Run({1, 1}, {-7.2135f}), Near({-1}));
              }),
              "Check failed: ub_ > lb_ upper bound must > lower bound.");
}

TEST(BNLayerTest, UsesTheStatisticsOfAllImages)
{
    OneLayer layer(LayerType::BN);
    layer.Learned({1, 1, 1, 1}, {1}).Learned({1, 1, 1, 1}, {0});
    EXPECT_THAT(layer.Run({1, 1, 2, 2}, {1, 2, 3, 4}),
                Near({-1.3416f, -0.4472f, 0.4472f, 1.3416f}));
    // More images than it was set up with: each gets its result.
    EXPECT_THAT(layer.Run({4, 1, 1, 1}, {1, 2, 3, 4}),
                Near({-1.3416f, -0.4472f, 0.4472f, 1.3416f}));
    EXPECT_THAT(layer.Run({1, 1, 1, 2}, {5, 5}), ElementsAre(0, 0)); // a constant channel
}

TEST(BNLayerTest, UsesStoredStatistics)
{
    OneLayer layer(LayerType::BN);
    layer.record.bnModel.use_global_stats = true;
    layer.Learned({1}, {3}).Learned({1}, {1}).Learned({1}, {2}).Learned({1}, {4});
    EXPECT_THAT(layer.Run({1, 1, 1, 2}, {6, 0}), ElementsAre(7, -2));
}

TEST(ArgMaxLayerTest, RanksAllValuesOfASample)
{
    OneLayer layer(LayerType::ArgMax);
    layer.record.argMaxModel.out_max_val = true;
    layer.record.argMaxModel.top_k = 2;
    EXPECT_THAT(layer.Run({2, 2, 1, 2}, {1, 9, 3, 5, 8, 7, 6, 5}),
                ElementsAre(1, 3, 9, 5, 0, 1, 8, 7));
    EXPECT_THAT(layer.top.shape(), ElementsAre(2, 2, 2, 1));
}

TEST(SliceLayerTest, PartsEvenlyOrAtAPoint)
{
    for (int point : {0, 1}) {
        OneLayer layer(LayerType::Slice);
        layer.record.sliceModel = {0, -1, point};
        Blob<float> second;
        layer.record.layerType = LayerType::Slice;
        auto slice = GetLayer<float>(layer.record);
        layer.bottom.Reshape({2, 4});
        std::copy_n(Counted(8).begin(), 8, layer.bottom.mutable_cpu_data());
        slice->Reshape({&layer.bottom}, {&layer.top, &second});
        slice->Forward_cpu({&layer.bottom}, {&layer.top, &second});
        const Values parts(second.cpu_data(), second.cpu_data() + second.count());
        EXPECT_EQ(parts, point ? Values({1, 2, 3, 5, 6, 7}) : Values({2, 3, 6, 7}));
    }
}

TEST(PoolingLayerTest, UnknownMethodsLeaveTheTopAlone)
{
    OneLayer layer(LayerType::Pooling);
    layer.record.poolModel = {2, 1, 1, 1, 1, 0, 0, false, {}};
    EXPECT_EQ(Messages([&] {
                  EXPECT_THAT(layer.Run({1, 1, 1, 1}, {5}), ElementsAre(0));
              }),
              "LOG FATAL Unknown pooling method.");
}

TEST(ReshapeLayerTest, KeepsAndInfersExtents)
{
    OneLayer layer(LayerType::Reshape);
    layer.record.reshapeModel = {3, {0, -1, 2, 0}, 0, -1};
    EXPECT_EQ(layer.Run({2, 3, 4}, Counted(24)), Counted(24));
    EXPECT_THAT(layer.top.shape(), ElementsAre(2, 6, 2));
    layer.Run({1, 3, 3}, Counted(9));
    EXPECT_TRUE(layer.failed());
}

class LstmLayerTest : public testing::Test
{
protected:
    // One unit that learned nothing but to take in a little at every step.
    void LearnOneUnit()
    {
        layer.record.lstmModel.num_output = 1;
        layer.Learned({4, 1}, Values(4)).Learned({4, 1}, Values(4)).Learned({4}, {0, 0, 0, 1});
    }

    OneLayer layer{49};
};

TEST_F(LstmLayerTest, CarriesTheCellFromStepToStep)
{
    LearnOneUnit();
    const double g = std::tanh(1.0), c0 = 0.5 * g, c1 = 0.7310586 * c0 + 0.5 * g;
    const auto hidden = [](double c) { return static_cast<float>(0.5 * std::tanh(c)); };
    EXPECT_THAT(layer.Run({2, 1, 1}, {0, 0}), Near({hidden(c0), hidden(c1)}));
    EXPECT_THAT(layer.Run({1, 1, 1}, {0}),
                Near({hidden(c0)})); // nothing is left of the pass before
}

TEST_F(LstmLayerTest, MarksSayWhatGoesOn)
{
    LearnOneUnit();
    layer.Mark({1}, {1});
    const float first = layer.Run({1, 1, 1}, {0}).at(0), second = layer.Run({1, 1, 1}, {0}).at(0);
    EXPECT_GT(second, first); // continues where the last pass ended
    layer.Mark({1}, {0});
    EXPECT_EQ(layer.Run({1, 1, 1}, {0}).at(0), first);
    layer.Run({2, 1, 1}, {0, 0}); // fewer marks than steps
    EXPECT_TRUE(layer.failed());
}

// Against the textbook's equations with all weights in use.
TEST_F(LstmLayerTest, UsesInputAndHiddenState)
{
    const int T = 3, N = 2, I = 3, H = 2;
    const Values x = RandomValues(T * N * I), w = RandomValues(4 * H * I, -1, 1, 2);
    const Values u = RandomValues(4 * H * H, -1, 1, 3), b = RandomValues(4 * H, -1, 1, 4);
    layer.record.lstmModel.num_output = H;
    layer.Learned({4 * H, I}, w).Learned({4 * H, H}, u).Learned({4 * H}, b);

    Values expected;
    std::vector<double> h(N * H), c(N * H);
    const auto sigmoid = [](double v) { return 1 / (1 + std::exp(-v)); };
    for (int t = 0; t < T; ++t) {
        const std::vector<double> before = h;
        for (int n = 0; n < N; ++n)
            for (int d = 0; d < H; ++d) {
                double gate[4];
                for (int g = 0; g < 4; ++g) {
                    const int row = g * H + d;
                    gate[g] = b[row];
                    for (int i = 0; i < I; ++i)
                        gate[g] += w[row * I + i] * x[(t * N + n) * I + i];
                    for (int i = 0; i < H; ++i)
                        gate[g] += u[row * H + i] * before[n * H + i];
                }
                double &cell = c[n * H + d];
                cell = sigmoid(gate[1] + 1) * cell + sigmoid(gate[0]) * std::tanh(gate[3]);
                h[n * H + d] = sigmoid(gate[2]) * std::tanh(cell);
                expected.push_back(static_cast<float>(h[n * H + d]));
            }
    }
    EXPECT_THAT(layer.Run({T, N, I}, x), Near(expected));
}
