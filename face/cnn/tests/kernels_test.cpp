#include "face/cnn/kernels.h"
#include "face/cnn/tests/random_values.h"

#include <gtest/gtest.h>

// Each kind of processor has loops of its own: all that this one can run must agree with plain
// ones.
template <typename Dtype>
class KernelsTest : public testing::Test
{
protected:
    static std::vector<Dtype> Values(size_t count, unsigned seed)
    {
        const std::vector<float> values = RandomValues(count, -1, 1, seed);
        return {values.begin(), values.end()};
    }
    static constexpr double kClose = 2e-5;
};
using Elements = testing::Types<float, double>;
TYPED_TEST_SUITE(KernelsTest, Elements);

TYPED_TEST(KernelsTest, ProductsOfAPanel)
{
    for (const auto *kernels : AllKernels<TypeParam>())
        for (int rows : {1, 2, 3, 10, 16, 37})
            for (int vectors : {1, 2, 3}) {
                const int depth = 29, columns = vectors * kernels->lanes, step = columns + 5;
                ASSERT_LE(columns, kernels->panelColumns);
                const auto weights = this->Values(rows * depth, 1),
                           panel = this->Values(depth * columns, 2);
                const auto bias = this->Values(rows, 3);
                std::vector<TypeParam> result(rows * step, 7);
                kernels->timesPanel(rows, depth, weights.data(), bias.data(), panel.data(), columns,
                                    result.data(), step);
                for (int r = 0; r < rows; ++r)
                    for (int c = 0; c < step; ++c) {
                        double expected = c < columns ? bias[r] : 7;
                        for (int k = 0; k < depth && c < columns; ++k)
                            expected += weights[r * depth + k] * panel[k * columns + c];
                        ASSERT_NEAR(result[r * step + c], expected, this->kClose)
                            << kernels->lanes << " lanes, " << rows << " rows, column " << c;
                    }
            }
}

TYPED_TEST(KernelsTest, ProductsOfRows)
{
    for (const auto *kernels : AllKernels<TypeParam>())
        for (int rows : {1, 4, 8})
            for (int depth : {1, 31, 200}) {
                const int columns = 7;
                const auto a = this->Values(rows * depth, 1), b = this->Values(columns * depth, 2);
                std::vector<TypeParam> result(rows * columns);
                kernels->rowsTimesRows(rows, columns, depth, a.data(), b.data(), result.data());
                for (int i = 0; i < rows * columns; ++i) {
                    double expected = 0;
                    for (int k = 0; k < depth; ++k)
                        expected += a[i / columns * depth + k] * b[i % columns * depth + k];
                    ASSERT_NEAR(result[i], expected, this->kClose) << kernels->lanes << " lanes";
                }
            }
}

TYPED_TEST(KernelsTest, RowsThroughAFilter)
{
    for (const auto *kernels : AllKernels<TypeParam>())
        for (int stride : {1, 2, 3})
            for (int columns : {1, 7, 16, 33}) {
                const int size = 3, step = columns * stride + size;
                const auto rows = this->Values(step * size + kFilterSlack, 1);
                const auto filter = this->Values(size * size, 2);
                std::vector<TypeParam> result(columns + 1, 7);
                kernels->filterRow(rows.data(), step, size, size, filter.data(), stride, columns,
                                   result.data());
                for (int x = 0; x < columns; ++x) {
                    double expected = 0;
                    for (int i = 0; i < size * size; ++i)
                        expected += filter[i] * rows[i / size * step + x * stride + i % size];
                    ASSERT_NEAR(result[x], expected, this->kClose) << kernels->lanes << " lanes";
                }
                ASSERT_EQ(result[columns], 7) << "wrote behind the row";
            }
}
