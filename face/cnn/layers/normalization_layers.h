#pragma once

#include "face/cnn/layer.h"
#include "face/cnn/layers/layer_macros.h"

// Layers that bring values to a common scale.

// Divides each value by a power of the squares around it: those of the neighbouring
// channels at its place, or those of its neighbourhood in its own channel.
template <typename Dtype>
class LRNLayer : public Layer<Dtype>
{
    LAYER_MEMBERS("LRN")
    ONE_BOTTOM
    ONE_TOP
private:
    void SumChannels(const Dtype *squares, Dtype *sums) const;
    void SumNeighbourhood(const Dtype *squares, Dtype *sums) const;

    int channels_ = 0, height_ = 0, width_ = 0;
};

// Takes the mean from each channel or sample, and divides by its deviation if asked for.
template <typename Dtype>
class MVNLayer : public Layer<Dtype>
{
    LAYER_MEMBERS("MVN")
    ONE_BOTTOM
    ONE_TOP
};

// The same with the mean and variance that were found while learning.
template <typename Dtype>
class BatchNormLayer : public Layer<Dtype>
{
    LAYER_MEMBERS("BatchNorm")
    ONE_BOTTOM
    ONE_TOP
    void LayerSetUp(const Blobs &bottom, const Blobs &top) override;
};

// Times a factor, plus a shift, that belong to some of the axes. The factors were learned,
// or are the second bottom.
template <typename Dtype>
class ScaleLayer : public Layer<Dtype>
{
    LAYER_MEMBERS("Scale")
    ONE_TOP
    int MinBottomBlobs() const override { return 1; }
    int MaxBottomBlobs() const override { return 2; }
    void LayerSetUp(const Blobs &bottom, const Blobs &top) override;

private:
    bool FindAxes(const Blobs &bottom);

    int axis_ = 0, end_ = 0;
};

// Mean 0 and variance 1 for each channel, by the statistics of all images of the input or
// by stored ones, then a learned factor and shift.
template <typename Dtype>
class BNLayer : public Layer<Dtype>
{
    LAYER_MEMBERS("BN")
    ONE_BOTTOM
    ONE_TOP
    void LayerSetUp(const Blobs &bottom, const Blobs &top) override;

private:
    // The mean over all images of what `function` makes of a channel's values.
    template <typename Function>
    static Dtype MeanOf(const Blob<Dtype> &blob, int channel, Function function);
};
