#include "face/cnn/layers/convolution_layer.h"

#include "face/cnn/checks.h"
#include "face/cnn/kernels.h"
#include "face/cnn/layers/unrolled_image.h"
#include "face/cnn/threads.h"

#include <algorithm>
#include <memory>

int Window::Outputs(int extent, int kernel, int pad, int stride)
{
    const int64_t room = static_cast<int64_t>(extent) + 2 * static_cast<int64_t>(pad) - kernel;
    return room < 0 ? 0 : static_cast<int>(std::min<int64_t>(room / stride + 1, INT32_MAX));
}

template <typename Dtype>
bool BaseConvolutionLayer<Dtype>::SetUpWindow()
{
    const ConvolutionModel &param = this->layer_param_.conv_param;
    window_ = {param.kernel_h, param.kernel_w, param.pad_h,
               param.pad_w,    param.stride_h, param.stride_w};
    num_output_ = param.num_output;
    group_ = param.group;
    bias_term_ = param.bias_term;
    const char *const noFilter = "Filter dimensions cannot be zero.";
    this->Require(window_.kernel_h > 0, "this->kernel_h_ > 0", noFilter);
    this->Require(window_.kernel_w > 0, "this->kernel_w_ > 0", noFilter);
    this->Require(window_.stride_h > 0, "this->stride_h_ > 0", "Stride dimensions cannot be zero.");
    this->Require(window_.stride_w > 0, "this->stride_w_ > 0", "Stride dimensions cannot be zero.");
    this->Require(window_.pad_h >= 0 && window_.pad_w >= 0, "this->pad_ >= 0");
    return !this->failed();
}

template <typename Dtype>
void BaseConvolutionLayer<Dtype>::ShapeImages(const Blob<Dtype> &bottom, int64_t channels,
                                              Blob<Dtype> &top)
{
    const int height = window_.OutputHeight(bottom.height());
    const int width = window_.OutputWidth(bottom.width());
    this->Require(height > 0 && width > 0, "output size > 0", "The kernel exceeds its input.");
    this->Require(window_.pad_h <= std::max(window_.kernel_h, bottom.height()) &&
                      window_.pad_w <= std::max(window_.kernel_w, bottom.width()),
                  "pad <= input size", "The margin exceeds both kernel and input.");
    this->Require(channels <= INT32_MAX, "channels <= INT_MAX");
    if (!this->failed())
        this->ShapeTop(top, {bottom.num(), static_cast<int>(channels), height, width});
}

// The plane is copied between its margins first, so that no cell of a kernel falls outside.
template <typename Dtype>
void BaseConvolutionLayer<Dtype>::FilterChannels(const Blob<Dtype> &bottom, Blob<Dtype> &top) const
{
    const Kernels<Dtype> &kernels = BestKernels<Dtype>();
    const int height = bottom.height(), width = bottom.width();
    const int outputHeight = top.height(), outputWidth = top.width();
    const int channels = bottom.channels(), cells = window_.kernel_h * window_.kernel_w;
    const ptrdiff_t step = width + 2 * window_.pad_w;
    const size_t plane = step * (height + 2 * window_.pad_h) + kFilterSlack;
    const Dtype *const images = bottom.cpu_data(), *const weights = this->blobs_[0]->cpu_data();
    const Dtype *const bias = bias_term_ ? this->blobs_[1]->cpu_data() : nullptr;
    Dtype *const results = top.mutable_cpu_data();

    ForPieces(bottom.num() * channels, [&](int begin, int end) {
        const auto padded = std::make_unique<Dtype[]>(plane);
        Dtype *const inner = padded.get() + window_.pad_h * step + window_.pad_w;
        for (int i = begin; i < end; ++i) {
            const Dtype *image = images + static_cast<ptrdiff_t>(i) * height * width;
            for (int y = 0; y < height; ++y)
                std::copy_n(image + y * width, width, inner + y * step);
            Dtype *result = results + static_cast<ptrdiff_t>(i) * outputHeight * outputWidth;
            const Dtype shift = bias ? bias[i % channels] : 0;
            for (int y = 0; y < outputHeight; ++y, result += outputWidth) {
                kernels.filterRow(padded.get() + y * window_.stride_h * step, step,
                                  window_.kernel_h, window_.kernel_w,
                                  weights + i % channels * cells, window_.stride_w, outputWidth,
                                  result);
                for (int x = 0; x < outputWidth; ++x)
                    result[x] += shift;
            }
        }
    });
}

template <typename Dtype>
void ConvolutionLayer<Dtype>::LayerSetUp(const Blobs &bottom, const Blobs &)
{
    if (!this->SetUpWindow())
        return;
    const int channels = bottom[0]->channels(), outputs = this->num_output_, group = this->group_;
    this->Require(bottom[0]->num_axes() == 4, "4 == bottom[0]->num_axes()",
                  "Input must have 4 axes, corresponding to (num, channels, height, width)");
    this->Require(outputs > 0, "this->num_output_ > 0");
    this->Require(group > 0 && channels % group == 0, "this->channels_ % this->group_ == 0");
    this->Require(group > 0 && outputs % group == 0, "this->num_output_ % this->group_ == 0",
                  "Number of output should be multiples of group.");
    if (this->failed())
        return;
    const Window &window = this->window_;
    std::vector<std::vector<int>> shapes{
        {outputs, channels / group, window.kernel_h, window.kernel_w}};
    if (this->bias_term_)
        shapes.push_back({outputs});
    this->MakeBlobs(shapes);
}

template <typename Dtype>
void ConvolutionLayer<Dtype>::Reshape(const Blobs &bottom, const Blobs &top)
{
    for (size_t i = 0; i < bottom.size() && i < top.size(); ++i)
        this->ShapeImages(*bottom[i], this->num_output_, *top[i]);
}

template <typename Dtype>
void ConvolutionLayer<Dtype>::Forward_cpu(const Blobs &bottom, const Blobs &top)
{
    const int outputs = this->num_output_, group = this->group_;
    const Window &window = this->window_;
    for (size_t i = 0; i < bottom.size() && i < top.size(); ++i) {
        const int channels = bottom[i]->channels();
        if (!this->Require(channels % group == 0, "this->channels_ % this->group_ == 0") ||
            !this->HasValues(0, {outputs, channels / group, window.kernel_h, window.kernel_w}) ||
            (this->bias_term_ && !this->HasValues(1, {outputs})))
            return;
        if (group == channels && group == outputs)
            this->FilterChannels(*bottom[i], *top[i]);
        else
            for (int g = 0; g < group; ++g)
                Convolve(*bottom[i], *top[i], g);
    }
}

template <typename Dtype>
void ConvolutionLayer<Dtype>::Convolve(const Blob<Dtype> &bottom, Blob<Dtype> &top, int group) const
{
    const Kernels<Dtype> &kernels = BestKernels<Dtype>();
    const int channels = bottom.channels() / this->group_,
              outputs = this->num_output_ / this->group_;
    const UnrolledImage<Dtype> image(bottom.cpu_data() + bottom.offset(0, group * channels),
                                     bottom.count(1), channels, bottom.height(), bottom.width(),
                                     this->window_);
    const int depth = image.Rows(), plane = image.ColumnsOfAnImage();
    const Dtype *const weights =
        this->blobs_[0]->cpu_data() + static_cast<ptrdiff_t>(group) * outputs * depth;
    const Dtype *const bias =
        this->bias_term_ ? this->blobs_[1]->cpu_data() + group * outputs : nullptr;
    Dtype *const results = top.mutable_cpu_data() + top.offset(0, group * outputs);
    const ptrdiff_t resultSize = top.count(1);
    const int columns = bottom.num() * plane, width = kernels.panelColumns;

    ForPieces((columns + width - 1) / width, [&](int firstPanel, int endPanel) {
        const std::unique_ptr<Dtype[]> panel(new Dtype[static_cast<size_t>(depth) * width]());
        const std::unique_ptr<Dtype[]> tile(new Dtype[static_cast<size_t>(outputs) * width]);
        for (int i = firstPanel; i < endPanel; ++i) {
            const int begin = i * width, end = std::min(columns, begin + width);
            const int used = (end - begin + kernels.lanes - 1) / kernels.lanes * kernels.lanes;
            image.Gather(begin, end, panel.get(), used);
            if (end - begin == width && begin / plane == (end - 1) / plane) {
                kernels.timesPanel(outputs, depth, weights, bias, panel.get(), width,
                                   results + begin / plane * resultSize + begin % plane, plane);
                continue;
            }
            // A strip that ends early or reaches into the next image takes a detour.
            kernels.timesPanel(outputs, depth, weights, bias, panel.get(), used, tile.get(), used);
            for (int column = begin; column < end;) {
                const int place = column % plane, length = std::min(end - column, plane - place);
                Dtype *const result = results + column / plane * resultSize + place;
                for (int o = 0; o < outputs; ++o)
                    std::copy_n(tile.get() + static_cast<ptrdiff_t>(o) * used + (column - begin),
                                length, result + static_cast<ptrdiff_t>(o) * plane);
                column += length;
            }
        }
    });
}

template <typename Dtype>
void ConvolutionDepthwiseLayer<Dtype>::LayerSetUp(const Blobs &bottom, const Blobs &)
{
    Check(bottom[0]->num_axes() == 4, "4 == bottom[0]->num_axes()",
          "Input must have 4 axes, corresponding to (num, channels, height, width)");
    if (!this->SetUpWindow())
        return;
    const int channels = bottom[0]->channels(), outputs = this->num_output_, group = this->group_;
    const auto divides = [group](int count) { return group ? count % group == 0 : count == 0; };
    Check(outputs > 0, "this->num_output_ > 0");
    Check(divides(channels), "this->channels_ % this->group_ == 0");
    Check(divides(outputs), "this->num_output_ % this->group_ == 0",
          "Number of output should be multiples of group.");
    std::vector<std::vector<int>> shapes{
        {channels, 1, this->window_.kernel_h, this->window_.kernel_w}};
    if (this->bias_term_)
        shapes.push_back({channels});
    this->MakeBlobs(shapes);
}

template <typename Dtype>
void ConvolutionDepthwiseLayer<Dtype>::Reshape(const Blobs &bottom, const Blobs &top)
{
    this->ShapeImages(*bottom[0], bottom[0]->channels(), *top[0]);
}

template <typename Dtype>
void ConvolutionDepthwiseLayer<Dtype>::Forward_cpu(const Blobs &bottom, const Blobs &top)
{
    const int channels = bottom[0]->channels();
    if (this->HasValues(0, {channels, this->window_.kernel_h, this->window_.kernel_w}) &&
        (!this->bias_term_ || this->HasValues(1, {channels})))
        this->FilterChannels(*bottom[0], *top[0]);
}

template <typename Dtype>
void Im2colLayer<Dtype>::LayerSetUp(const Blobs &, const Blobs &)
{
    this->SetUpWindow();
}

template <typename Dtype>
void Im2colLayer<Dtype>::Reshape(const Blobs &bottom, const Blobs &top)
{
    const int64_t cells = static_cast<int64_t>(this->window_.kernel_h) * this->window_.kernel_w;
    for (size_t i = 0; i < bottom.size() && i < top.size(); ++i)
        this->ShapeImages(*bottom[i], std::min<int64_t>(cells, INT32_MAX) * bottom[i]->channels(),
                          *top[i]);
}

template <typename Dtype>
void Im2colLayer<Dtype>::Forward_cpu(const Blobs &bottom, const Blobs &top)
{
    for (size_t i = 0; i < bottom.size() && i < top.size(); ++i)
        for (int n = 0; n < bottom[i]->num(); ++n) {
            const UnrolledImage<Dtype> image(bottom[i]->cpu_data() + bottom[i]->offset(n), 0,
                                             bottom[i]->channels(), bottom[i]->height(),
                                             bottom[i]->width(), this->window_);
            const int columns = image.ColumnsOfAnImage();
            image.Gather(0, columns, top[i]->mutable_cpu_data() + top[i]->offset(n), columns);
        }
}

BOTH(BaseConvolutionLayer)
BOTH(ConvolutionLayer)
BOTH(ConvolutionDepthwiseLayer)
BOTH(Im2colLayer)
