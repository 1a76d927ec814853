#include "face/cnn/layers/arrangement_layers.h"

#include "face/cnn/checks.h"

#include <algorithm>

template <typename Dtype>
void ConcatLayer<Dtype>::Reshape(const Blobs &bottom, const Blobs &top)
{
    const int axis = this->layer_param_.concatModel.concat_dim;
    std::vector<int> shape = bottom[0]->shape();
    if (!this->Require(axis >= 0 && axis < bottom[0]->num_axes(), "concat_dim < num_axes",
                       "concat_dim out of range."))
        return;
    int64_t extent = 0;
    for (const Blob<Dtype> *blob : bottom) {
        std::vector<int> other = blob->shape();
        if (!this->Require(other.size() == shape.size(), "num_axes == bottom[i]->num_axes()",
                           "All inputs must have the same #axes."))
            return;
        extent += other[axis];
        other[axis] = shape[axis];
        if (!this->Require(other == shape, "top_shape[j] == bottom[i]->shape(j)",
                           "All inputs must have the same shape, except at concat_axis."))
            return;
    }
    shape[axis] = static_cast<int>(std::min<int64_t>(extent, INT32_MAX));
    this->ShapeTop(*top[0], shape);
}

template <typename Dtype>
void ConcatLayer<Dtype>::Forward_cpu(const Blobs &bottom, const Blobs &top)
{
    const int axis = this->layer_param_.concatModel.concat_dim;
    Dtype *result = top[0]->mutable_cpu_data();
    const int parts = top[0]->count(0, axis);
    for (int i = 0; i < parts; ++i)
        for (const Blob<Dtype> *blob : bottom) {
            const int size = blob->count(axis);
            result = std::copy_n(blob->cpu_data() + static_cast<ptrdiff_t>(i) * size, size, result);
        }
}

template <typename Dtype>
void SliceLayer<Dtype>::Reshape(const Blobs &bottom, const Blobs &top)
{
    const SliceModel &param = this->layer_param_.sliceModel;
    const int axes = bottom[0]->num_axes(), tops = static_cast<int>(top.size());
    if (param.slice_dim > 0)
        axis_ = axes == 1 ? 0 : param.slice_dim;
    else
        axis_ = param.axis < 0 ? param.axis + axes : param.axis;
    if (!this->Require(axis_ >= 0 && axis_ < axes, "slice_axis < num_axes",
                       "slice axis out of range."))
        return;
    const int extent = bottom[0]->shape(axis_), point = param.slice_point;
    std::vector<int> extents(tops, extent / tops);
    if (point > 0) {
        if (!this->Require(tops == 2 && point < extent, "slice_point < bottom_slice_axis",
                           "One slice point makes two tops."))
            return;
        extents = {point, extent - point};
    } else if (!this->Require(extent % tops == 0, "bottom_slice_axis % top.size() == 0",
                              "Number of top blobs should evenly divide input slice axis")) {
        return;
    }
    std::vector<int> shape = bottom[0]->shape();
    for (int i = 0; i < tops; ++i) {
        shape[axis_] = extents[i];
        this->ShapeTop(*top[i], shape);
    }
}

template <typename Dtype>
void SliceLayer<Dtype>::Forward_cpu(const Blobs &bottom, const Blobs &top)
{
    const Dtype *values = bottom[0]->cpu_data();
    const int parts = bottom[0]->count(0, axis_);
    for (int i = 0; i < parts; ++i)
        for (Blob<Dtype> *blob : top) {
            const int size = blob->count(axis_);
            std::copy_n(values, size, blob->mutable_cpu_data() + static_cast<ptrdiff_t>(i) * size);
            values += size;
        }
}

template <typename Dtype>
void SplitLayer<Dtype>::Reshape(const Blobs &bottom, const Blobs &top)
{
    for (Blob<Dtype> *blob : top)
        if (this->Require(blob != bottom[0], "top[i] != bottom[0]",
                          "Split Layer does not allow in-place computation."))
            this->ShapeTop(*blob, bottom[0]->shape());
}

template <typename Dtype>
void SplitLayer<Dtype>::Forward_cpu(const Blobs &bottom, const Blobs &top)
{
    for (Blob<Dtype> *blob : top)
        blob->ShareData(*bottom[0]);
}

template <typename Dtype>
void FlattenLayer<Dtype>::Reshape(const Blobs &bottom, const Blobs &top)
{
    const FlattenModel &param = this->layer_param_.flattenModel;
    const int axes = bottom[0]->num_axes();
    const int first = param.axis < 0 ? param.axis + axes : param.axis;
    const int last = param.end_axis < 0 ? param.end_axis + axes : param.end_axis;
    if (!this->Require(top[0] != bottom[0], "top[0] != bottom[0]",
                       "Flatten Layer does not allow in-place computation.") ||
        !this->Require(first >= 0 && first <= last && last < axes, "start_axis <= end_axis"))
        return;
    std::vector<int> shape = bottom[0]->shape();
    shape[first] = bottom[0]->count(first, last + 1);
    shape.erase(shape.begin() + first + 1, shape.begin() + last + 1);
    this->ShapeTop(*top[0], shape);
}

template <typename Dtype>
void FlattenLayer<Dtype>::Forward_cpu(const Blobs &bottom, const Blobs &top)
{
    top[0]->ShareData(*bottom[0]);
}

template <typename Dtype>
void ReshapeLayer<Dtype>::Reshape(const Blobs &bottom, const Blobs &top)
{
    const ReshapeModel &param = this->layer_param_.reshapeModel;
    const std::vector<int> &old = bottom[0]->shape();
    const int axes = bottom[0]->num_axes();
    const int first = param.axis < 0 ? param.axis + axes + 1 : param.axis;
    const int end =
        param.num_axes == -1 ? axes : std::min<int64_t>(axes + 1, int64_t(first) + param.num_axes);
    if (!this->Require(top[0] != bottom[0], "top[0] != bottom[0]",
                       "Reshape Layer does not allow in-place computation.") ||
        !this->Require(param.dim_count >= 0 && param.dim_count <= 4, "dim_count <= 4") ||
        !this->Require(first >= 0 && first <= end && end <= axes, "end_axis <= num_axes",
                       "The axes to replace are out of range."))
        return;

    std::vector<int> shape(old.begin(), old.begin() + first);
    int inferred = -1;
    int64_t known = 1;
    for (int i = 0; i < param.dim_count; ++i) {
        int extent = param.dim[i];
        if (extent == 0 &&
            this->Require(first + i < end, "first + i < end_axis",
                          "new shape contains a 0, but there is no such bottom axis."))
            extent = old[first + i];
        if (extent == -1 && this->Require(inferred < 0, "inferred_axis_ == -1",
                                          "new shape contains multiple -1 dims"))
            inferred = static_cast<int>(shape.size());
        else
            known = std::min<int64_t>(known * extent, INT32_MAX);
        if (this->failed())
            return;
        shape.push_back(extent);
    }
    shape.insert(shape.end(), old.begin() + end, old.end());
    if (inferred >= 0) {
        const int replaced = bottom[0]->count(first, end);
        if (!this->Require(known > 0 && replaced % known == 0, "count % explicit_count == 0",
                           "bottom count must be divisible by the product of the given dimensions"))
            return;
        shape[inferred] = static_cast<int>(replaced / known);
    }
    if (this->ShapeTop(*top[0], shape))
        this->Require(top[0]->count() == bottom[0]->count(),
                      "top[0]->count() == bottom[0]->count()",
                      "output count must match input count");
}

template <typename Dtype>
void ReshapeLayer<Dtype>::Forward_cpu(const Blobs &bottom, const Blobs &top)
{
    top[0]->ShareData(*bottom[0]);
}

BOTH(ConcatLayer)
BOTH(SliceLayer)
BOTH(SplitLayer)
BOTH(FlattenLayer)
BOTH(ReshapeLayer)
