#pragma once

#include "face/cnn/layer.h"

#include <algorithm>

// A layer that makes one value of each value; it may work in place.
template <typename Dtype>
class NeuronLayer : public Layer<Dtype>
{
public:
    using typename Layer<Dtype>::Blobs;
    using Layer<Dtype>::Layer;

    int ExactNumBottomBlobs() const override { return 1; }
    int ExactNumTopBlobs() const override { return 1; }
    void Reshape(const Blobs &bottom, const Blobs &top) override
    {
        this->ShapeTop(*top[0], std::vector<int>(bottom[0]->shape()));
    }

protected:
    template <typename Function>
    static void ForEach(const Blobs &bottom, const Blobs &top, Function function)
    {
        const Dtype *const values = bottom[0]->cpu_data();
        std::transform(values, values + bottom[0]->count(), top[0]->mutable_cpu_data(), function);
    }
};
