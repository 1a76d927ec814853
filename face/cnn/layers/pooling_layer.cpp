/*
 * Pools each plane of a four-axis input into a smaller one. LayerSetUp copies and checks the
 * parameters, Reshape counts the windows with Windows and sizes the top, and Forward_cpu hands
 * plane after plane to TakeLargest or TakeMean. These two ask Span which cells each window covers,
 * so Span and Windows have to agree about margin and stride. Reshape must come before a pass, as
 * it also sets the kernel for global pooling.
 */
#include "face/cnn/layers/pooling_layer.h"

#include "face/cnn/checks.h"

#include <algorithm>
#include <limits>

namespace
{

// The part of an axis that window `index` covers: within the margin, and within the input. It is
// empty where the windows lie further apart than they are wide and the last begins behind the
// input.
struct Span
{
    // With extent 5, kernel 3, stride 2 and margin 1, window 0 starts at -1 and stops at 2: it
    // covers 3 cells, but reads only [0, 2).
    Span(int index, int stride, int pad, int kernel, int extent)
    {
        const int64_t start = static_cast<int64_t>(index) * stride - pad;
        const int64_t stop = std::min<int64_t>(start + kernel, static_cast<int64_t>(extent) + pad);
        // This is the width before the cut to the input, so cells in the margin count in a mean.
        // It is zero or negative for a window that begins at or behind the far margin's end.
        covered = static_cast<double>(stop - start);
        begin = static_cast<int>(std::clamp<int64_t>(start, 0, extent));
        // The lower limit is `begin`, so an empty window gets end == begin and the loops over it
        // don't run.
        end = static_cast<int>(std::clamp<int64_t>(stop, begin, extent));
    }
    int begin, end;
    double covered;
};

// Rounds up: extent 6, kernel 3 and stride 2 leave room 3 and give 3 windows, the last cut to 2
// cells. A kernel larger than the padded input by less than the stride still gives one window, as
// the division cuts towards zero; a larger excess gives 0 or less, which Reshape refuses.
int Windows(int extent, int kernel, int pad, int stride)
{
    const int64_t room = static_cast<int64_t>(extent) + 2 * static_cast<int64_t>(pad) - kernel;
    const int64_t windows = (room > 0 ? (room + stride - 1) / stride : room / stride) + 1;
    // With a margin the last window has to begin before the margin behind the input.
    const bool beginsInMargin =
        pad > 0 && (windows - 1) * stride >= static_cast<int64_t>(extent) + pad;
    return static_cast<int>(beginsInMargin ? windows - 1 : windows);
}

} // namespace

template <typename Dtype>
void PoolingLayer<Dtype>::LayerSetUp(const Blobs &, const Blobs &)
{
    // A copy, because Reshape writes the kernel into it for global pooling.
    param_ = this->layer_param_.poolModel;
    if (param_.global_pooling) {
        Check(param_.pad_h == 0 && param_.pad_w == 0 && param_.stride_h == 1 &&
                  param_.stride_w == 1,
              "pad_h_ == 0 && pad_w_ == 0 && stride_h_ == 1 && stride_w_ == 1",
              "With Global_pooling: true; only pad = 0 and stride = 1");
        // Set whatever the check found, so that Reshape gets exactly one window when the kernel is
        // the whole plane.
        param_.pad_h = param_.pad_w = 0;
        param_.stride_h = param_.stride_w = 1;
        return;
    }
    const char *const noFilter = "Filter dimensions cannot be zero.";
    this->Require(param_.kernel_h > 0, "kernel_h_ > 0", noFilter);
    this->Require(param_.kernel_w > 0, "kernel_w_ > 0", noFilter);
    this->Require(param_.stride_h > 0, "stride_h_ > 0", "Stride dimensions cannot be zero.");
    this->Require(param_.stride_w > 0, "stride_w_ > 0", "Stride dimensions cannot be zero.");
    // A margin as wide as the kernel would let the first window lie wholly outside the input:
    // kernel 3 and margin 3 cover [-3, 0).
    this->Require(param_.pad_h >= 0 && param_.pad_h < param_.kernel_h, "pad_h_ < kernel_h_");
    this->Require(param_.pad_w >= 0 && param_.pad_w < param_.kernel_w, "pad_w_ < kernel_w_");
}

template <typename Dtype>
void PoolingLayer<Dtype>::Reshape(const Blobs &bottom, const Blobs &top)
{
    const int height = bottom[0]->height(), width = bottom[0]->width();
    if (!this->Require(bottom[0]->num_axes() == 4, "4 == bottom[0]->num_axes()",
                       "Input must have 4 axes, corresponding to (num, channels, height, width)") ||
        !this->Require(height > 0 && width > 0, "bottom[0]->count() > 0"))
        return;
    // Done at each reshape, so the single window follows the input's size.
    if (param_.global_pooling) {
        param_.kernel_h = height;
        param_.kernel_w = width;
    }
    const int rows = Windows(height, param_.kernel_h, param_.pad_h, param_.stride_h);
    const int columns = Windows(width, param_.kernel_w, param_.pad_w, param_.stride_w);
    if (this->Require(rows > 0 && columns > 0, "output size > 0", "The kernel exceeds its input."))
        this->ShapeTop(*top[0], {bottom[0]->num(), bottom[0]->channels(), rows, columns});
}

template <typename Dtype>
void PoolingLayer<Dtype>::Forward_cpu(const Blobs &bottom, const Blobs &top)
{
    if (param_.method != POOL_MAX && param_.method != POOL_AVE) {
        Note("LOG FATAL Unknown pooling method.");
        return;
    }
    const int height = bottom[0]->height(), width = bottom[0]->width();
    const Dtype *plane = bottom[0]->cpu_data();
    Dtype *result = top[0]->mutable_cpu_data();
    const int planes = top[0]->num() * top[0]->channels();
    const int results = top[0]->height() * top[0]->width();
    for (int i = 0; i < planes; ++i, plane += height * width, result += results)
        if (param_.method == POOL_MAX)
            TakeLargest(plane, height, width, *top[0], result);
        else
            TakeMean(plane, height, width, *top[0], result);
}

// Works in two steps: the largest value of each input column over the rows of the window, then the
// largest of those across. Windows side by side share the first step, which saves work where they
// overlap. row_ is reused between calls, so one layer object can't run two passes at once.
template <typename Dtype>
void PoolingLayer<Dtype>::TakeLargest(const Dtype *plane, int height, int width, Blob<Dtype> &top,
                                      Dtype *result)
{
    const int rows = top.height(), columns = top.width();
    row_.resize(width);
    for (int y = 0; y < rows; ++y) {
        const Span down(y, param_.stride_h, param_.pad_h, param_.kernel_h, height);
        Dtype *const largest = row_.data();
        std::fill_n(largest, width, std::numeric_limits<Dtype>::lowest());
        for (int i = down.begin; i < down.end; ++i) {
            const Dtype *const row = plane + i * width;
            // A comparison with NaN is false, so a NaN in the input is passed over.
            for (int x = 0; x < width; ++x)
                largest[x] = largest[x] < row[x] ? row[x] : largest[x];
        }
        for (int x = 0; x < columns; ++x) {
            const Span across(x, param_.stride_w, param_.pad_w, param_.kernel_w, width);
            Dtype value = std::numeric_limits<Dtype>::lowest();
            for (int i = across.begin; i < across.end; ++i)
                value = value < largest[i] ? largest[i] : value;
            *result++ = value;
        }
    }
}

template <typename Dtype>
void PoolingLayer<Dtype>::TakeMean(const Dtype *plane, int height, int width, Blob<Dtype> &top,
                                   Dtype *result)
{
    const int rows = top.height(), columns = top.width();
    for (int y = 0; y < rows; ++y) {
        const Span down(y, param_.stride_h, param_.pad_h, param_.kernel_h, height);
        for (int x = 0; x < columns; ++x) {
            const Span across(x, param_.stride_w, param_.pad_w, param_.kernel_w, width);
            Dtype sum = 0;
            for (int i = down.begin; i < down.end; ++i)
                for (int k = across.begin; k < across.end; ++k)
                    sum += plane[i * width + k];
            // The product is made in double, out of reach of integer overflow. A corner window
            // with 2 x 2 cells inside and 3 x 3 covered divides by 9. A window without input cells
            // gives 0.
            const double covered = down.covered * across.covered;
            *result++ = covered > 0 ? sum / static_cast<Dtype>(covered) : 0;
        }
    }
}

BOTH(PoolingLayer)
