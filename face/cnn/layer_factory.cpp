#include "face/cnn/checks.h"
#include "face/cnn/layer.h"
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
    case 2:
        return Make<Dtype, BNLLLayer>;
    case 3:
        return Make<Dtype, ConcatLayer>;
    case 4:
        return Make<Dtype, ConvolutionLayer>;
    case 5:
        return Make<Dtype, ConvolutionDepthwiseLayer>;
    case 6:
        return Make<Dtype, DropoutLayer>;
    case 8:
        return Make<Dtype, FlattenLayer>;
    case 11:
        return Make<Dtype, Im2colLayer>;
    case 14:
        return Make<Dtype, InnerProductLayer>;
    case 15:
        return Make<Dtype, LRNLayer>;
    case 17:
        return Make<Dtype, PoolingLayer>;
    case 18:
        return Make<Dtype, ReLULayer>;
    case 19:
        return Make<Dtype, SigmoidLayer>;
    case 20:
        return Make<Dtype, SoftmaxLayer>;
    case 22:
        return Make<Dtype, SplitLayer>;
    case 23:
        return Make<Dtype, TanHLayer>;
    case 25:
        return Make<Dtype, EltwiseLayer>;
    case 26:
        return Make<Dtype, PowerLayer>;
    case 30:
        return Make<Dtype, ArgMaxLayer>;
    case 31:
        return Make<Dtype, ThresholdLayer>;
    case 33:
        return Make<Dtype, SliceLayer>;
    case 34:
        return Make<Dtype, MVNLayer>;
    case 35:
        return Make<Dtype, AbsValLayer>;
    case 38:
        return Make<Dtype, ExpLayer>;
    case 40:
        return Make<Dtype, BatchNormLayer>;
    case 41:
        return Make<Dtype, ScaleLayer>;
    case 42:
        return Make<Dtype, PReLULayer>;
    case 43:
        return Make<Dtype, BNLayer>;
    case 44:
        return Make<Dtype, ELULayer>;
    case 45:
        return Make<Dtype, InsanityLayer>;
    case 46:
        return Make<Dtype, ReshapeLayer>;
    case 47:
        return Make<Dtype, ReverseLayer>;
    case 48:
        return Make<Dtype, TransposeLayer>;
    case 49:
        return Make<Dtype, LstmLayer>;
    case 51:
        return Make<Dtype, PermuteLayer>;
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
