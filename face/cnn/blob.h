#pragma once

#include <cstddef>
#include <memory>
#include <vector>

// An array of values with a shape, the last axis fastest: images are num x channels x height x
// width. Blobs can share their values. Memory is taken at the first access and starts as zeros; a
// smaller shape keeps it, so that pointers into it stay good until the blob grows.
template <typename Dtype>
class Blob
{
public:
    Blob() = default;
    explicit Blob(const std::vector<int> &shape) { Reshape(shape); }
    Blob(int num, int channels, int height, int width) { Reshape(num, channels, height, width); }
    Blob(const Blob &) = delete;
    Blob &operator=(const Blob &) = delete;

    // False, and the blob is empty, when an extent is negative or the values can't be counted.
    bool Reshape(const std::vector<int> &shape);
    bool Reshape(int num, int channels, int height, int width);
    bool ReshapeLike(const Blob &other) { return Reshape(other.shape_); }

    bool HasShape() const { return values_ != nullptr; } // it was given one
    const std::vector<int> &shape() const { return shape_; }
    int num_axes() const { return static_cast<int>(shape_.size()); }
    int shape(int axis) const; // negative axes count from the end; an axis that is missing gives 1
    int count() const { return count_; }
    int count(int firstAxis) const { return count(firstAxis, num_axes()); }
    int count(int firstAxis, int endAxis) const;

    // The four extents of an image blob; missing axes count as 1.
    int num() const { return LegacyShape(0); }
    int channels() const { return LegacyShape(1); }
    int height() const { return LegacyShape(2); }
    int width() const { return LegacyShape(3); }
    int offset(int n, int c = 0, int h = 0, int w = 0) const;

    const Dtype *cpu_data() const { return Values(); }
    Dtype *mutable_cpu_data() { return Values(); }

    // From now on both blobs read and write the same values.
    void ShareData(const Blob &other) { values_ = other.values_; }

private:
    class Storage;

    int LegacyShape(int axis) const;
    Dtype *Values() const;

    std::vector<int> shape_;
    int count_ = 0;
    std::shared_ptr<Storage> values_;
};

extern template class Blob<float>;
extern template class Blob<double>;
extern template class Blob<int>;
