#pragma once

#include "face/cnn/layer.h"
#include "face/cnn/layers/layer_macros.h"

// What a kernel covers, and how far it moves on.
struct Window
{
    int kernel_h, kernel_w;
    int pad_h, pad_w;
    int stride_h, stride_w;

    // How often the kernel fits into an axis; 0 when it is larger than the padded input.
    static int Outputs(int extent, int kernel, int pad, int stride);
    int OutputHeight(int height) const { return Outputs(height, kernel_h, pad_h, stride_h); }
    int OutputWidth(int width) const { return Outputs(width, kernel_w, pad_w, stride_w); }
};

// What the layers with such a kernel have in common: they take images, and as many as they give.
template <typename Dtype>
class BaseConvolutionLayer : public Layer<Dtype>
{
public:
    using typename Layer<Dtype>::Blobs;
    using Layer<Dtype>::Layer;

    int MinBottomBlobs() const override { return 1; }
    int MinTopBlobs() const override { return 1; }
    bool EqualNumBottomTopBlobs() const override { return true; }

protected:
    // From the record. False, and the layer has failed, when no output can come of it.
    bool SetUpWindow();

    // Shapes a top for what the window makes of a bottom, or fails.
    void ShapeImages(const Blob<Dtype> &bottom, int64_t channels, Blob<Dtype> &top);

    // Each channel of an image with the kernel of its own.
    void FilterChannels(const Blob<Dtype> &bottom, Blob<Dtype> &top) const;

    Window window_ = {};
    int num_output_ = 0;
    int group_ = 1;
    bool bias_term_ = false;
};

// Runs as a matrix product of the weights and strips of the unrolled image.
template <typename Dtype>
class ConvolutionLayer : public BaseConvolutionLayer<Dtype>
{
    LAYER_MEMBERS_ON(BaseConvolutionLayer, "Convolution")
    void LayerSetUp(const Blobs &bottom, const Blobs &top) override;
    void Reshape(const Blobs &bottom, const Blobs &top) override;

private:
    void Convolve(const Blob<Dtype> &bottom, Blob<Dtype> &top, int group) const;
};

// Every channel has a kernel of its own, and the outputs are as many as the inputs.
template <typename Dtype>
class ConvolutionDepthwiseLayer : public BaseConvolutionLayer<Dtype>
{
    LAYER_MEMBERS_ON(BaseConvolutionLayer, "ConvolutionDepthwise")
    void LayerSetUp(const Blobs &bottom, const Blobs &top) override;
    void Reshape(const Blobs &bottom, const Blobs &top) override;
};

// Writes the patches that a kernel sees as channels of one position.
template <typename Dtype>
class Im2colLayer : public BaseConvolutionLayer<Dtype>
{
    LAYER_MEMBERS_ON(BaseConvolutionLayer, "Im2col")
    void LayerSetUp(const Blobs &bottom, const Blobs &top) override;
    void Reshape(const Blobs &bottom, const Blobs &top) override;
};
