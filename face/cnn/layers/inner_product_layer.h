#pragma once

#include "face/cnn/layer.h"

// Type 14. Every output is a weighted sum of all values of a sample.
template <typename Dtype>
class InnerProductLayer : public Layer<Dtype>
{
public:
    using typename Layer<Dtype>::Blobs;
    using Layer<Dtype>::Layer;

    const char *type() const override { return "InnerProduct"; }
    int ExactNumBottomBlobs() const override { return 1; }
    int ExactNumTopBlobs() const override { return 1; }
    void LayerSetUp(const Blobs &bottom, const Blobs &top) override;
    void Reshape(const Blobs &bottom, const Blobs &top) override;
    void Forward_cpu(const Blobs &bottom, const Blobs &top) override;

private:
    int axis_ = 1; // samples lie along the axes before this one
    int num_output_ = 0;
    bool bias_term_ = false;
};
