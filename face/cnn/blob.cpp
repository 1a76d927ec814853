#include "face/cnn/blob.h"

#include "face/cnn/checks.h"

#include <climits>
#include <cstdint>
#include <cstdlib>
#include <new>

// Zeros that cost nothing until they are touched, on the border of a cache line.
template <typename Dtype>
class Blob<Dtype>::Storage
{
public:
    explicit Storage(size_t size) : size(size) {}
    ~Storage() { std::free(m_memory); }

    Dtype *Values()
    {
        if (!m_memory) {
            m_memory = std::calloc(size * sizeof(Dtype) + kLine, 1);
            if (!m_memory)
                throw std::bad_alloc();
            const uintptr_t address = reinterpret_cast<uintptr_t>(m_memory);
            m_values = reinterpret_cast<Dtype *>((address + kLine - 1) / kLine * kLine);
        }
        return m_values;
    }

    bool IsTouched() const { return m_memory != nullptr; }

    const size_t size;

private:
    static constexpr size_t kLine = 64;
    void *m_memory = nullptr;
    Dtype *m_values = nullptr;
};

namespace
{

// The number of values of a shape; -1 when it can't be.
int CountOf(const std::vector<int> &shape)
{
    int64_t count = 1;
    for (int extent : shape) {
        if (extent < 0)
            return -1;
        count *= extent;
        if (count > INT_MAX)
            return -1;
    }
    return static_cast<int>(count);
}

} // namespace

template <typename Dtype>
bool Blob<Dtype>::Reshape(const std::vector<int> &shape)
{
    const int count = CountOf(shape);
    if (!Check(count >= 0, "count_ <= INT_MAX", "blob size exceeds INT_MAX or is negative")) {
        shape_ = {0};
        count_ = 0;
        return false;
    }
    shape_ = shape;
    count_ = count;
    // Memory that nobody has seen yet needn't be larger than the latest shape.
    const bool isFresh = values_.use_count() == 1 && !values_->IsTouched();
    if (!values_ || isFresh || values_->size < static_cast<size_t>(count))
        values_ = std::make_shared<Storage>(count);
    return true;
}

template <typename Dtype>
bool Blob<Dtype>::Reshape(int num, int channels, int height, int width)
{
    return Reshape(std::vector<int>{num, channels, height, width});
}

template <typename Dtype>
int Blob<Dtype>::shape(int axis) const
{
    const int index = axis < 0 ? axis + num_axes() : axis;
    return Check(index >= 0 && index < num_axes(), "axis_index < num_axes()") ? shape_[index] : 1;
}

template <typename Dtype>
int Blob<Dtype>::count(int firstAxis, int endAxis) const
{
    int count = 1;
    for (int axis = firstAxis; axis < endAxis && axis < num_axes(); ++axis)
        count *= shape_[axis];
    return count;
}

template <typename Dtype>
int Blob<Dtype>::LegacyShape(int axis) const
{
    Check(num_axes() <= 4, "num_axes() <= 4", "a blob of more than 4 axes is no image");
    return axis < num_axes() ? shape_[axis] : 1;
}

template <typename Dtype>
int Blob<Dtype>::offset(int n, int c, int h, int w) const
{
    return ((n * channels() + c) * height() + h) * width() + w;
}

template <typename Dtype>
Dtype *Blob<Dtype>::Values() const
{
    return values_ ? values_->Values() : nullptr;
}

template class Blob<float>;
template class Blob<double>;
template class Blob<int>;
