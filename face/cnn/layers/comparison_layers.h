#pragma once

#include "face/cnn/layer.h"
#include "face/cnn/layers/layer_macros.h"

// Layers that weigh values against each other.

// Makes probabilities of the values along one axis.
template <typename Dtype>
class SoftmaxLayer : public Layer<Dtype>
{
    LAYER_MEMBERS("Softmax")
    ONE_BOTTOM
    ONE_TOP
private:
    int axis_ = 1;
    std::vector<Dtype> largest_, sum_; // of one sample, for every place beside the axis
};

// Product, sum or maximum of blobs of one shape.
template <typename Dtype>
class EltwiseLayer : public Layer<Dtype>
{
    LAYER_MEMBERS("Eltwise")
    ONE_TOP
    int MinBottomBlobs() const override { return 2; }
};

// The places, and if asked for the values, of the largest values of each sample.
template <typename Dtype>
class ArgMaxLayer : public Layer<Dtype>
{
    LAYER_MEMBERS("ArgMax")
    ONE_BOTTOM
    ONE_TOP
};
