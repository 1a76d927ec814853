#pragma once

// The declarations that all layers have in common.
#define LAYER_MEMBERS_ON(Base, text)                                                               \
public:                                                                                            \
    using typename Layer<Dtype>::Blobs;                                                            \
    using Base<Dtype>::Base;                                                                       \
    const char *type() const override                                                              \
    {                                                                                              \
        return text;                                                                               \
    }                                                                                              \
    void Forward_cpu(const Blobs &bottom, const Blobs &top) override;

#define LAYER_MEMBERS(text)                                                                        \
    LAYER_MEMBERS_ON(Layer, text)                                                                  \
    void Reshape(const Blobs &bottom, const Blobs &top) override;

#define ONE_BOTTOM                                                                                 \
    int ExactNumBottomBlobs() const override                                                       \
    {                                                                                              \
        return 1;                                                                                  \
    }
#define ONE_TOP                                                                                    \
    int ExactNumTopBlobs() const override                                                          \
    {                                                                                              \
        return 1;                                                                                  \
    }
#define SOME_TOPS                                                                                  \
    int MinTopBlobs() const override                                                               \
    {                                                                                              \
        return 1;                                                                                  \
    }

// At the end of a source file: the layer for both element types.
#define BOTH(layer)                                                                                \
    template class layer<float>;                                                                   \
    template class layer<double>;
