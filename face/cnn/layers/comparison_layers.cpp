#include "face/cnn/layers/comparison_layers.h"

#include "face/cnn/checks.h"

#include <algorithm>
#include <cmath>
#include <functional>

template <typename Dtype>
void SoftmaxLayer<Dtype>::Reshape(const Blobs &bottom, const Blobs &top)
{
    const int axes = bottom[0]->num_axes(), axis = this->layer_param_.softmaxModel.axis;
    axis_ = axis < 0 ? axis + axes : axis;
    if (this->Require(axis_ >= 0 && axis_ < axes, "softmax_axis_ < num_axes"))
        this->ShapeTop(*top[0], std::vector<int>(bottom[0]->shape()));
}

template <typename Dtype>
void SoftmaxLayer<Dtype>::Forward_cpu(const Blobs &bottom, const Blobs &top)
{
    const int samples = bottom[0]->count(0, axis_), places = bottom[0]->count(axis_ + 1);
    const int extent = bottom[0]->shape(axis_);
    const Dtype *from = bottom[0]->cpu_data();
    Dtype *to = top[0]->mutable_cpu_data();
    for (int i = 0; i < samples; ++i, from += extent * places, to += extent * places) {
        largest_.assign(from, from + (extent ? places : 0));
        for (int k = 1; k < extent; ++k)
            for (int place = 0; place < places; ++place)
                largest_[place] = std::max(largest_[place], from[k * places + place]);
        sum_.assign(places, 0);
        for (int k = 0; k < extent; ++k)
            for (int place = 0; place < places; ++place)
                sum_[place] += to[k * places + place] =
                    std::exp(from[k * places + place] - largest_[place]);
        for (int k = 0; k < extent; ++k)
            for (int place = 0; place < places; ++place)
                to[k * places + place] /= sum_[place];
    }
}

template <typename Dtype>
void EltwiseLayer<Dtype>::Reshape(const Blobs &bottom, const Blobs &top)
{
    for (const Blob<Dtype> *blob : bottom)
        if (!this->Require(blob->shape() == bottom[0]->shape(),
                           "bottom[i]->shape() == bottom[0]->shape()",
                           "All inputs must have the same shape."))
            return;
    this->ShapeTop(*top[0], std::vector<int>(bottom[0]->shape()));
}

template <typename Dtype>
void EltwiseLayer<Dtype>::Forward_cpu(const Blobs &bottom, const Blobs &top)
{
    const int operation = this->layer_param_.eltwiseModel.operation, count = top[0]->count();
    if (operation < 0 || operation > 2) {
        Note("LOG FATAL Unknown elementwise operation.");
        return;
    }
    Dtype *const result = top[0]->mutable_cpu_data();
    const Dtype *so_far = bottom[0]->cpu_data();
    for (size_t i = 1; i < bottom.size(); ++i, so_far = result) {
        const Dtype *const next = bottom[i]->cpu_data();
        if (operation == 0)
            std::transform(so_far, so_far + count, next, result, std::multiplies<Dtype>());
        else if (operation == 1)
            std::transform(so_far, so_far + count, next, result, std::plus<Dtype>());
        else
            std::transform(so_far, so_far + count, next, result,
                           [](Dtype a, Dtype b) { return a < b ? b : a; });
    }
}

template <typename Dtype>
void ArgMaxLayer<Dtype>::Reshape(const Blobs &bottom, const Blobs &top)
{
    const ArgMaxModel &param = this->layer_param_.argMaxModel;
    if (!this->Require(bottom[0]->num_axes() > 0, "bottom[0]->num_axes() > 0") ||
        !this->Require(param.top_k >= 1, "top_k_ >= 1", "top k must not be less than 1.") ||
        !this->Require(param.top_k <= bottom[0]->count(1), "top_k_ <= bottom[0]->count() / num",
                       "top_k must be less than or equal to the number of classes."))
        return;
    std::vector<int> shape(std::max(3, bottom[0]->num_axes()), 1);
    shape[0] = bottom[0]->shape(0);
    shape[1] = param.out_max_val ? 2 : 1;
    shape[2] = param.top_k;
    this->ShapeTop(*top[0], shape);
}

template <typename Dtype>
void ArgMaxLayer<Dtype>::Forward_cpu(const Blobs &bottom, const Blobs &top)
{
    const ArgMaxModel &param = this->layer_param_.argMaxModel;
    const int samples = bottom[0]->shape(0), values = bottom[0]->count(1);
    const Dtype *from = bottom[0]->cpu_data();
    Dtype *to = top[0]->mutable_cpu_data();
    std::vector<std::pair<Dtype, int>> ranked(values);
    for (int i = 0; i < samples; ++i, from += values) {
        for (int k = 0; k < values; ++k)
            ranked[k] = {from[k], k};
        std::partial_sort(ranked.begin(), ranked.begin() + param.top_k, ranked.end(),
                          std::greater<>());
        for (int k = 0; k < param.top_k; ++k)
            *to++ = static_cast<Dtype>(ranked[k].second);
        for (int k = 0; k < param.top_k && param.out_max_val; ++k)
            *to++ = ranked[k].first;
    }
}

BOTH(SoftmaxLayer)
BOTH(EltwiseLayer)
BOTH(ArgMaxLayer)
