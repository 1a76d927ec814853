#include "face/cnn/layers/axis_layers.h"

#include "face/cnn/checks.h"

#include <algorithm>

namespace
{

constexpr int kMaxBlobAxes = 32;

// The distance between neighbours along each axis of a blob.
template <typename Dtype>
void FindSteps(const Blob<Dtype> &blob, Blob<int> &steps)
{
    for (int axis = 0; axis < blob.num_axes(); ++axis)
        steps.mutable_cpu_data()[axis] = blob.count(axis + 1);
}

template <typename Dtype>
bool IsInPlace(const Blob<Dtype> *bottom, const Blob<Dtype> *top, const char *type,
               const char *explanation)
{
    return !Check(bottom != top, "bottom[0] != top[0]", std::string(type) + explanation);
}

} // namespace

template <typename Dtype>
void PermuteLayer<Dtype>::LayerSetUp(const Blobs &bottom, const Blobs &)
{
    const PermuteModel &param = this->layer_param_.permuteModel;
    Check(bottom.size() == 1, "bottom.size() == 1");
    num_axes_ = bottom[0]->num_axes();
    std::vector<int> orders;
    const auto isNamed = [&orders](int axis) {
        return std::find(orders.begin(), orders.end(), axis) != orders.end();
    };
    for (int i = 0; i < std::min(param.order_size, 4); ++i) {
        const int order = param.order[i];
        Check(order < num_axes_, "order < num_axes_",
              "order should be less than the input dimension.");
        if (isNamed(order))
            Note("LOG FATAL there are duplicate orders");
        orders.push_back(order);
    }
    for (int axis = 0; axis < num_axes_; ++axis)
        if (!isNamed(axis))
            orders.push_back(axis);
    // As many as there are axes: then each is there once.
    if (!this->Require(num_axes_ == static_cast<int>(orders.size()), "num_axes_ == orders.size()"))
        return;

    needs_permute_ = !std::is_sorted(orders.begin(), orders.end());
    for (Blob<int> *blob : {&axis_order_, &bottom_steps_, &top_steps_})
        blob->Reshape(num_axes_, 1, 1, 1);
    std::copy(orders.begin(), orders.end(), axis_order_.mutable_cpu_data());
}

template <typename Dtype>
void PermuteLayer<Dtype>::Reshape(const Blobs &bottom, const Blobs &top)
{
    if (!this->Require(bottom[0]->num_axes() == num_axes_, "bottom[0]->num_axes() == num_axes_") ||
        !this->Require(bottom[0] != top[0] || !needs_permute_, "bottom[0] != top[0]",
                       "Permute Layer does not support in-place computation."))
        return;
    std::vector<int> shape;
    for (int i = 0; i < num_axes_; ++i)
        shape.push_back(bottom[0]->shape(axis_order_.cpu_data()[i]));
    this->ShapeTop(*top[0], shape);
    FindSteps(*bottom[0], bottom_steps_);
    FindSteps(*top[0], top_steps_);
}

template <typename Dtype>
void PermuteLayer<Dtype>::Forward_cpu(const Blobs &bottom, const Blobs &top)
{
    if (!needs_permute_) {
        top[0]->ShareData(*bottom[0]);
        return;
    }
    const Dtype *const from = bottom[0]->cpu_data();
    Dtype *const to = top[0]->mutable_cpu_data();
    const int *const order = axis_order_.cpu_data();
    const int *const bottomSteps = bottom_steps_.cpu_data(), *const topSteps =
                                                                 top_steps_.cpu_data();
    const int count = top[0]->count();
    for (int i = 0; i < count; ++i) {
        int rest = i, source = 0;
        for (int axis = 0; axis < num_axes_; ++axis) {
            source += rest / topSteps[axis] * bottomSteps[order[axis]];
            rest %= topSteps[axis];
        }
        to[i] = from[source];
    }
}

template <typename Dtype>
void TransposeLayer<Dtype>::LayerSetUp(const Blobs &bottom, const Blobs &top)
{
    if (IsInPlace(bottom[0], top[0], type(), " Layer does not support in-place computation."))
        this->Fail();
    transpose_param_ = this->layer_param_.transposeModel;
}

template <typename Dtype>
std::vector<int> TransposeLayer<Dtype>::permute(const std::vector<int> &extents) const
{
    std::vector<int> permuted;
    for (size_t i = 0; i < extents.size(); ++i)
        permuted.push_back(extents[transpose_param_.dim[i]]);
    return permuted;
}

template <typename Dtype>
void TransposeLayer<Dtype>::Reshape(const Blobs &bottom, const Blobs &top)
{
    const std::vector<int> &shape = bottom[0]->shape();
    const int axes = bottom[0]->num_axes(), size = transpose_param_.dim_size;
    const int32_t *const dim = transpose_param_.dim;
    this->Require(axes > 0, "shape.size() > 0",
                  "the dimension of the transposed blob should be greater than 0.");
    this->Require(axes <= kMaxBlobAxes, "shape.size() <= kMaxBlobAxes",
                  "the dimension of the transposed blob should be less than kMaxBlobAxes (" +
                      std::to_string(kMaxBlobAxes) + ").");
    this->Require(axes == size, "shape.size() == transpose_param_.dim_size",
                  "the dimensions of the top blob and bottom blob must be equal.");
    const bool allInside = size > 0 && size <= 4 && std::all_of(dim, dim + size, [axes](int axis) {
                               return axis >= 0 && axis < axes;
                           });
    if (this->failed() || !this->Require(allInside, "dim[i] < shape.size()"))
        return;
    this->ShapeTop(*top[0], permute(shape));
    for (Blob<int> *blob : {&bottom_strides_, &top_strides_, &axis_map_})
        blob->Reshape({size});
    FindSteps(*bottom[0], bottom_strides_);
    FindSteps(*top[0], top_strides_);
    std::copy_n(dim, size, axis_map_.mutable_cpu_data());
}

template <typename Dtype>
void TransposeLayer<Dtype>::Forward_cpu(const Blobs &bottom, const Blobs &top)
{
    const Dtype *const from = bottom[0]->cpu_data();
    Dtype *const to = top[0]->mutable_cpu_data();
    const int *const bottomStrides = bottom_strides_.cpu_data();
    const int *const topStrides = top_strides_.cpu_data(), *const map = axis_map_.cpu_data();
    const int axes = bottom[0]->num_axes(), count = bottom[0]->count();
    int coordinate[kMaxBlobAxes] = {};
    for (int i = 0; i < count; ++i) {
        int rest = i, target = 0;
        for (int axis = 0; axis < axes; ++axis) {
            coordinate[axis] = rest / bottomStrides[axis];
            rest %= bottomStrides[axis];
        }
        for (int axis = 0; axis < axes; ++axis)
            target += coordinate[map[axis]] * topStrides[axis];
        to[target] = from[i];
    }
}

template <typename Dtype>
void ReverseLayer<Dtype>::LayerSetUp(const Blobs &bottom, const Blobs &top)
{
    if (IsInPlace(bottom[0], top[0], type(), " does not support in-place computation."))
        this->Fail();
    reverse_param_ = this->layer_param_.reverseModel;
}

template <typename Dtype>
void ReverseLayer<Dtype>::Reshape(const Blobs &bottom, const Blobs &top)
{
    const int axes = bottom[0]->num_axes();
    axis_ = reverse_param_.axis;
    this->Require(axes > 0, "shape.size() > 0",
                  type() + std::string(" does not support 0 axes blob."));
    this->Require(axis_ >= 0, "axis_ >= 0", "axis must be greater than or equal to 0.");
    this->Require(axis_ >= 0 && axis_ < axes, "axis_ < shape.size()",
                  "axis must be less than bottom's dimension.");
    if (this->failed() || !this->ShapeTop(*top[0], bottom[0]->shape()))
        return;
    bottom_strides_.Reshape({axes});
    FindSteps(*bottom[0], bottom_strides_);
}

template <typename Dtype>
void ReverseLayer<Dtype>::Forward_cpu(const Blobs &bottom, const Blobs &top)
{
    const Dtype *from = bottom[0]->cpu_data();
    Dtype *const to = top[0]->mutable_cpu_data();
    const int extent = bottom[0]->shape(axis_), step = bottom_strides_.cpu_data()[axis_];
    const int parts = bottom[0]->count(0, axis_);
    for (int part = 0; part < parts; ++part)
        for (int place = extent - 1; place >= 0; --place, from += step)
            std::copy_n(from, step, to + (static_cast<ptrdiff_t>(part) * extent + place) * step);
}

BOTH(PermuteLayer)
BOTH(TransposeLayer)
BOTH(ReverseLayer)
