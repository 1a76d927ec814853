#pragma once

#include "face/cnn/layer.h"
#include "face/cnn/layers/layer_macros.h"

// The largest value or the mean of each window. Sizes round up, so that the last windows
// may reach over the border; a mean counts the margin that was asked for, and nothing beyond it.
template <typename Dtype>
class PoolingLayer : public Layer<Dtype>
{
    LAYER_MEMBERS("Pooling")
    ONE_BOTTOM
    SOME_TOPS
    void LayerSetUp(const Blobs &bottom, const Blobs &top) override;

private:
    void TakeLargest(const Dtype *plane, int height, int width, Blob<Dtype> &top, Dtype *result);
    void TakeMean(const Dtype *plane, int height, int width, Blob<Dtype> &top, Dtype *result);

    PoolModel param_ = {};
    std::vector<Dtype> row_; // the largest values of each column of a row of windows
};
