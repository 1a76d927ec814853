#include "face/models/networks/network_record.h"

#include <algorithm>
#include <stdexcept>

namespace
{

void SetName(char (&slot)[kNameSize], const std::string &name)
{
    if (name.size() >= kNameSize)
        throw std::runtime_error("too long a name: " + name);
    std::copy(name.begin(), name.end(), slot);
}

} // namespace

NetworkRecord::NetworkRecord(const std::string &name, int channels, int height, int width)
{
    SetName(m_model.name, name);
    SetName(m_model.inputName, "data");
    const int shape[] = {1, channels, height, width};
    std::copy_n(shape, 4, m_model.inputShape);
    m_model.inputScale = 1;
}

LayerModel &NetworkRecord::Add(int type, const std::string &name, const Names &bottoms,
                               const Names &tops)
{
    LayerModel layer;
    LayerSetDefault(layer);
    layer.layerType = type;
    SetName(layer.name, name);
    for (const std::string &bottom : bottoms)
        SetName(layer.bottoms[layer.bottomsNumber++], bottom);
    for (const std::string &top : tops)
        SetName(layer.tops[layer.topsNumber++], top);
    m_layers.push_back(layer);
    return m_layers.back();
}

void NetworkRecord::AddBlob(LayerModel &layer, const std::vector<int> &shape, const Values &values)
{
    if (static_cast<size_t>(shape[0]) * shape[1] * shape[2] * shape[3] != values.size())
        throw std::runtime_error(std::string("wrong number of values for ") + layer.name);
    if (!layer.blobsNumber)
        m_blobs.emplace_back();
    m_values.push_back(values);
    m_blobs.back().push_back({shape[0], shape[1], shape[2], shape[3],
                              static_cast<int32_t>(values.size()), m_values.back().data()});
    layer.blobs = m_blobs.back().data();
    ++layer.blobsNumber;
}

void NetworkRecord::Convolution(const std::string &bottom, const std::string &top,
                                const Kernel &kernel, const Values &weights, const Values &bias)
{
    LayerModel &layer = Add(4, "make_" + top, {bottom}, {top});
    layer.conv_param.num_output = kernel.outputs;
    layer.conv_param.kernel_h = layer.conv_param.kernel_w = kernel.size;
    layer.conv_param.stride_h = layer.conv_param.stride_w = kernel.stride;
    layer.conv_param.pad_h = layer.conv_param.pad_w = kernel.pad;
    layer.conv_param.group = kernel.groups;
    AddBlob(layer, {kernel.outputs, kernel.inputs, kernel.size, kernel.size}, weights);
    AddBlob(layer, {1, 1, 1, kernel.outputs}, bias);
}

void NetworkRecord::Product(const std::string &bottom, const std::string &top, int outputs,
                            const Values &weights, const Values &bias)
{
    LayerModel &layer = Add(14, "make_" + top, {bottom}, {top});
    layer.innerProductModel.num_output = outputs;
    AddBlob(layer, {1, 1, outputs, static_cast<int>(weights.size()) / outputs}, weights);
    AddBlob(layer, {1, 1, 1, outputs}, bias);
}

void NetworkRecord::Rectifier(const std::string &blob, const Values &slopes)
{
    LayerModel &layer = Add(42, "rectify_" + blob, {blob}, {blob});
    AddBlob(layer, {1, 1, 1, static_cast<int>(slopes.size())}, slopes);
}

void NetworkRecord::MaximumPooling(const std::string &bottom, const std::string &top, int size,
                                   int stride)
{
    LayerModel &layer = Add(17, "make_" + top, {bottom}, {top});
    layer.poolModel.kernel_h = layer.poolModel.kernel_w = size;
    layer.poolModel.stride_h = layer.poolModel.stride_w = stride;
}

void NetworkRecord::Sum(const Names &bottoms, const std::string &top)
{
    Add(25, "make_" + top, bottoms, {top}).eltwiseModel.operation = 1;
}

void NetworkRecord::Split(const std::string &bottom, const Names &tops)
{
    Add(22, "split_" + bottom, {bottom}, tops);
}

void NetworkRecord::Softmax(const std::string &bottom, const std::string &top)
{
    Add(20, "make_" + top, {bottom}, {top});
}

void NetworkRecord::Write(std::FILE *file) const
{
    std::vector<LayerModel> layers = m_layers;
    NetModel weights = m_model;
    weights.layersNumber = static_cast<int32_t>(layers.size());
    weights.layers = layers.data();

    std::vector<LayerModel> bare = m_layers;
    for (LayerModel &layer : bare)
        layer.blobsNumber = 0;
    NetModel structure = weights;
    structure.layers = bare.data();

    if (WriteModelBinary(file, structure) != kModelDone ||
        WriteModelBinary(file, weights) != kModelDone)
        throw std::runtime_error("can't write the model file");
}
