#pragma once

#include "face/cnn/layer_types.h"
#include "face/cnn/net_model.h"

#include <map>
#include <opencv2/dnn.hpp>
#include <string>

// A second opinion: the same network built with OpenCV's own runtime.

inline cv::Mat ValuesOf(const BlobModel &blob)
{
    const int shape[] = {blob.num, blob.channels, blob.height, blob.width};
    return cv::Mat(4, shape, CV_32F, blob.data).clone();
}

// The settings of a layer under OpenCV's names; false for types that it defines in another way.
inline bool DescribeLayer(const LayerModel &layer, std::string &type, cv::dnn::LayerParams &params)
{
    switch (layer.layerType) {
    case LayerType::BNLL:
        type = "BNLL";
        return true;
    case LayerType::Concat:
        type = "Concat";
        params.set("axis", layer.concatModel.concat_dim);
        return true;
    case LayerType::Convolution:
        type = "Convolution";
        params.set("num_output", layer.conv_param.num_output);
        params.set("bias_term", bool(layer.conv_param.bias_term));
        params.set("pad_h", layer.conv_param.pad_h);
        params.set("pad_w", layer.conv_param.pad_w);
        params.set("kernel_h", layer.conv_param.kernel_h);
        params.set("kernel_w", layer.conv_param.kernel_w);
        params.set("stride_h", layer.conv_param.stride_h);
        params.set("stride_w", layer.conv_param.stride_w);
        params.set("group", layer.conv_param.group);
        return true;
    case LayerType::Flatten:
        type = "Flatten";
        params.set("axis", layer.flattenModel.axis);
        params.set("end_axis", layer.flattenModel.end_axis);
        return true;
    case LayerType::InnerProduct:
        type = "InnerProduct";
        params.set("num_output", layer.innerProductModel.num_output);
        params.set("bias_term", bool(layer.innerProductModel.bias_term));
        params.set("axis", layer.innerProductModel.axis);
        return true;
    case LayerType::LRN:
        type = "LRN";
        params.set("norm_region",
                   layer.lrnModel.norm_region ? "WITHIN_CHANNEL" : "ACROSS_CHANNELS");
        params.set("local_size", layer.lrnModel.local_size);
        params.set("alpha", layer.lrnModel.alpha);
        params.set("beta", layer.lrnModel.beta);
        params.set("bias", layer.lrnModel.k);
        return true;
    case LayerType::Pooling:
        type = "Pooling";
        params.set("pool", layer.poolModel.method ? "AVE" : "MAX");
        if (layer.poolModel.global_pooling) {
            params.set("global_pooling", true);
            return true;
        }
        params.set("kernel_h", layer.poolModel.kernel_h);
        params.set("kernel_w", layer.poolModel.kernel_w);
        params.set("stride_h", layer.poolModel.stride_h);
        params.set("stride_w", layer.poolModel.stride_w);
        params.set("pad_h", layer.poolModel.pad_h);
        params.set("pad_w", layer.poolModel.pad_w);
        return true;
    case LayerType::ReLU:
        type = "ReLU";
        params.set("negative_slope", layer.reluModel.negative_slope);
        return true;
    case LayerType::Sigmoid:
        type = "Sigmoid";
        return true;
    case LayerType::Softmax:
        type = "Softmax";
        params.set("axis", layer.softmaxModel.axis);
        return true;
    case LayerType::Split:
        type = "Split";
        return true;
    case LayerType::TanH:
        type = "TanH";
        return true;
    case LayerType::Eltwise: {
        const char *const operations[] = {"prod", "sum", "max"};
        type = "Eltwise";
        params.set("operation", operations[layer.eltwiseModel.operation]);
        return true;
    }
    case LayerType::Power:
        type = "Power";
        params.set("power", layer.powerModel.power);
        params.set("scale", layer.powerModel.scale);
        params.set("shift", layer.powerModel.shift);
        return true;
    case LayerType::MVN:
        type = "MVN";
        params.set("normalize_variance", bool(layer.mvnModel.normalize_variance));
        params.set("across_channels", bool(layer.mvnModel.across_channels));
        params.set("eps", layer.mvnModel.eps);
        return true;
    case LayerType::AbsVal:
        type = "AbsVal";
        return true;
    case LayerType::Exp:
        type = "Exp";
        params.set("base", layer.expModel.base);
        params.set("scale", layer.expModel.scale);
        params.set("shift", layer.expModel.shift);
        return true;
    case LayerType::BatchNorm:
        type = "BatchNorm";
        params.set("eps", layer.batchNormModel.eps);
        return true;
    case LayerType::Scale:
        type = "Scale";
        params.set("axis", layer.scaleModel.axis);
        params.set("bias_term", bool(layer.scaleModel.bias_term));
        return true;
    case LayerType::PReLU:
        type = "PReLU";
        return true;
    case LayerType::ELU:
        type = "ELU";
        return true;
    case LayerType::Permute:
        type = "Permute";
        params.set("order", cv::dnn::DictValue::arrayInt(layer.permuteModel.order, 4));
        return true;
    default:
        return false;
    }
}

// The record of the structure must carry the values too. Outputs are found by the name of the layer
// that makes them.
inline cv::dnn::Net BuildWithOpenCv(const NetModel &model)
{
    cv::dnn::Net net;
    net.setPreferableBackend(cv::dnn::DNN_BACKEND_OPENCV);
    std::map<std::string, std::pair<int, int>> makers{{model.inputName, {0, 0}}};
    for (int i = 0; i < model.layersNumber; ++i) {
        const LayerModel &layer = model.layers[i];
        cv::dnn::LayerParams params;
        std::string type;
        CV_Assert(DescribeLayer(layer, type, params));
        for (int k = 0; k < layer.blobsNumber; ++k)
            params.blobs.push_back(ValuesOf(layer.blobs[k]));
        const int id = net.addLayer(layer.name, type, params);
        for (int k = 0; k < layer.bottomsNumber; ++k) {
            const auto &maker = makers.at(layer.bottoms[k]);
            net.connect(maker.first, maker.second, id, k);
        }
        for (int k = 0; k < layer.topsNumber; ++k)
            makers[layer.tops[k]] = {id, k};
    }
    return net;
}
