#include "face/cnn/checks.h"
#include "face/cnn/layer.h"
#include "face/cnn/layer_types.h"
#include "face/cnn/layers/activation_layers.h"
#include "face/cnn/layers/arrangement_layers.h"
#include "face/cnn/layers/axis_layers.h"
#include "face/cnn/layers/comparison_layers.h"
#include "face/cnn/layers/convolution_layer.h"
#include "face/cnn/layers/inner_product_layer.h"
#include "face/cnn/layers/lstm_layer.h"
#include "face/cnn/layers/normalization_layers.h"
#include "face/cnn/layers/pooling_layer.h"

namespace
{

template <typename Dtype>
using Maker = std::unique_ptr<Layer<Dtype>> (*)(const LayerModel &);

template <typename Dtype, template <typename> class Kind>
std::unique_ptr<Layer<Dtype>> Make(const LayerModel &record)
{
    return std::make_unique<Kind<Dtype>>(record);
}

template <typename Dtype>
Maker<Dtype> MakerOf(int32_t layerType)
{
    switch (layerType) {
#define MAKER(number, name, ...)                                                                   \
    case number:                                                                                   \
        return Make<Dtype, name##Layer>;
        LAYER_TYPES(MAKER, MAKER)
#undef MAKER
    default:
        return nullptr;
    }
}

} // namespace

template <typename Dtype>
std::unique_ptr<Layer<Dtype>> GetLayer(const LayerModel &record)
{
    if (const Maker<Dtype> maker = MakerOf<Dtype>(record.layerType))
        return maker(record);
    Note("LOG ERROR Unknown LayerType.");
    return nullptr;
}

template std::unique_ptr<Layer<float>> GetLayer(const LayerModel &);
template std::unique_ptr<Layer<double>> GetLayer(const LayerModel &);
