#pragma once

#include "face/cnn/layer.h"
#include "face/cnn/layers/layer_macros.h"

// Layers that join, part or rename axes and leave the values as they are.

// Joins its bottoms along one axis, which is never counted from the end.
template <typename Dtype>
class ConcatLayer : public Layer<Dtype>
{
    LAYER_MEMBERS("Concat")
    ONE_TOP
    int MinBottomBlobs() const override { return 1; }
};

// Parts its bottom along one axis: at the slice point, or evenly.
template <typename Dtype>
class SliceLayer : public Layer<Dtype>
{
    LAYER_MEMBERS("Slice")
    ONE_BOTTOM
    SOME_TOPS
private:
    int axis_ = 0;
};

// Every top is the bottom.
template <typename Dtype>
class SplitLayer : public Layer<Dtype>
{
    LAYER_MEMBERS("Split")
    ONE_BOTTOM
    SOME_TOPS
};

// Makes one axis of several neighbours.
template <typename Dtype>
class FlattenLayer : public Layer<Dtype>
{
    LAYER_MEMBERS("Flatten")
    ONE_BOTTOM
    ONE_TOP
};

// Another shape for the same values.
template <typename Dtype>
class ReshapeLayer : public Layer<Dtype>
{
    LAYER_MEMBERS("Reshape")
    ONE_BOTTOM
    ONE_TOP
};
