#pragma once

#include "face/cnn/layer.h"
#include "face/cnn/layers/layer_macros.h"

// Layers that change the order of axes, or of the values along one.

// The axes that the record doesn't name follow in their old order; when nothing changes
// the top shares the bottom's values.
template <typename Dtype>
class PermuteLayer : public Layer<Dtype>
{
    LAYER_MEMBERS("Permute")
    ONE_BOTTOM
    ONE_TOP
    void LayerSetUp(const Blobs &bottom, const Blobs &top) override;

private:
    int num_axes_ = 0;
    bool needs_permute_ = false;
    Blob<int> axis_order_;
    Blob<int> bottom_steps_; // distance of neighbours along each axis
    Blob<int> top_steps_;
};

// The record names every axis; always copies.
template <typename Dtype>
class TransposeLayer : public Layer<Dtype>
{
    LAYER_MEMBERS("Transpose")
    ONE_BOTTOM
    ONE_TOP
    void LayerSetUp(const Blobs &bottom, const Blobs &top) override;
    std::vector<int> permute(const std::vector<int> &extents) const;

private:
    TransposeModel transpose_param_ = {};
    Blob<int> bottom_strides_;
    Blob<int> top_strides_;
    Blob<int> axis_map_;
};

// Turns one axis round.
template <typename Dtype>
class ReverseLayer : public Layer<Dtype>
{
    LAYER_MEMBERS("Reverse")
    ONE_BOTTOM
    ONE_TOP
    void LayerSetUp(const Blobs &bottom, const Blobs &top) override;

private:
    ReverseModel reverse_param_ = {};
    Blob<int> bottom_strides_;
    int axis_ = 0;
};
