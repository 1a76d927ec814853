#pragma once

#include "face/cnn/layer.h"
#include "face/cnn/layers/layer_macros.h"

// Every output is a weighted sum of all values of a sample.
template <typename Dtype>
class InnerProductLayer : public Layer<Dtype>
{
    LAYER_MEMBERS("InnerProduct")
    ONE_BOTTOM
    ONE_TOP
    void LayerSetUp(const Blobs &bottom, const Blobs &top) override;

private:
    int axis_ = 1; // samples lie along the axes before this one
    int num_output_ = 0;
    bool bias_term_ = false;
};
