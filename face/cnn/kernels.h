#pragma once

#include <cstddef>
#include <vector>

// The few loops in which networks spend their time, compiled for several processors. Matrices are
// row after row; `step` is the distance between the beginnings of two rows.
template <typename Dtype>
struct Kernels
{
    // A panel is a strip of a matrix with panelColumns columns (or, for the last strip, fewer: a
    // multiple of `lanes`) that lies row after row without gaps.
    int lanes;
    int panelColumns;

    // result = weights times panel, plus bias (one value a row, or none)
    void (*timesPanel)(int rows, int depth, const Dtype *weights, const Dtype *bias,
                       const Dtype *panel, int columns, Dtype *result, ptrdiff_t resultStep);

    // result[i][k] = row i of a times row k of b; both have `depth` columns
    void (*rowsTimesRows)(int rows, int columns, int depth, const Dtype *a, const Dtype *b,
                          Dtype *result);

    // One row of a convolution with one kernel: result[x] is the sum over the kernel's cells of
    // cell times rows[y][x * stride + cell's column]. Reads up to kFilterSlack values behind the
    // last.
    void (*filterRow)(const Dtype *rows, ptrdiff_t step, int kernelRows, int kernelColumns,
                      const Dtype *kernel, int stride, int columns, Dtype *result);

    // Values below zero times slope; in place when both are the same.
    void (*rectify)(int count, Dtype slope, const Dtype *values, Dtype *result);
};

// Those that the processor can run, the fastest first.
template <typename Dtype>
const std::vector<const Kernels<Dtype> *> &AllKernels();

template <typename Dtype>
const Kernels<Dtype> &BestKernels()
{
    return *AllKernels<Dtype>().front();
}

// How many values behind a row Kernels::filterRow may read.
constexpr int kFilterSlack = 64;
