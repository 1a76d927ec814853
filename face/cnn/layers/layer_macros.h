#pragma once

// The declarations that the layers of types 3 to 51 have in common.
#define LAYER_MEMBERS(text)                                                                        \
public:                                                                                            \
    using typename Layer<Dtype>::Blobs;                                                            \
    using Layer<Dtype>::Layer;                                                                     \
    const char *type() const override                                                              \
    {                                                                                              \
        return text;                                                                               \
    }                                                                                              \
    void Reshape(const Blobs &bottom, const Blobs &top) override;                                  \
    void Forward_cpu(const Blobs &bottom, const Blobs &top) override;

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
