#include "face/cnn/layers/inner_product_layer.h"

#include "face/cnn/kernels.h"
#include "face/cnn/threads.h"

template <typename Dtype>
void InnerProductLayer<Dtype>::LayerSetUp(const Blobs &bottom, const Blobs &)
{
    const InnerProductModel &param = this->layer_param_.innerProductModel;
    const int axes = bottom[0]->num_axes();
    axis_ = param.axis < 0 ? param.axis + axes : param.axis;
    num_output_ = param.num_output;
    bias_term_ = param.bias_term;
    if (!this->Require(axis_ >= 0 && axis_ < axes, "axis < bottom[0]->num_axes()") ||
        !this->Require(num_output_ > 0, "num_output > 0"))
        return;
    std::vector<std::vector<int>> shapes{{num_output_, bottom[0]->count(axis_)}};
    if (bias_term_)
        shapes.push_back({num_output_});
    this->MakeBlobs(shapes);
}

template <typename Dtype>
void InnerProductLayer<Dtype>::Reshape(const Blobs &bottom, const Blobs &top)
{
    std::vector<int> shape = bottom[0]->shape();
    if (!this->Require(axis_ < bottom[0]->num_axes(), "axis < bottom[0]->num_axes()"))
        return;
    shape.resize(axis_ + 1);
    shape[axis_] = num_output_;
    this->ShapeTop(*top[0], shape);
}

template <typename Dtype>
void InnerProductLayer<Dtype>::Forward_cpu(const Blobs &bottom, const Blobs &top)
{
    const int samples = bottom[0]->count(0, axis_), depth = bottom[0]->count(axis_);
    if (!this->HasValues(0, {num_output_, depth}) ||
        (bias_term_ && !this->HasValues(1, {num_output_})))
        return;
    const Dtype *const inputs = bottom[0]->cpu_data(), *const weights = this->blobs_[0]->cpu_data();
    const Dtype *const bias = bias_term_ ? this->blobs_[1]->cpu_data() : nullptr;
    Dtype *const outputs = top[0]->mutable_cpu_data();
    ForPieces(samples, [&](int begin, int end) {
        Dtype *const first = outputs + static_cast<ptrdiff_t>(begin) * num_output_;
        BestKernels<Dtype>().rowsTimesRows(end - begin, num_output_, depth,
                                           inputs + static_cast<ptrdiff_t>(begin) * depth, weights,
                                           first);
        if (bias)
            for (int i = 0; i < (end - begin) * num_output_; ++i)
                first[i] += bias[i % num_output_];
    });
}

BOTH(InnerProductLayer)
