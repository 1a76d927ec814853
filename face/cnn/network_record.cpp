#include "face/cnn/network_record.h"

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

NetworkRecord::NetworkRecord(const std::string &name, const std::vector<int> &inputShape)
{
    SetName(m_model.name, name);
    SetName(m_model.inputName, "data");
    std::copy_n(inputShape.begin(), 4, m_model.inputShape);
    m_model.inputScale = 1;
}

LayerModel &NetworkRecord::Add(int type, const Names &bottoms, const Names &tops)
{
    LayerModel layer;
    LayerSetDefault(layer);
    layer.layerType = type;
    // Several layers may change one blob.
    SetName(layer.name, bottoms == tops
                            ? "change_" + tops.at(0) + "_" + std::to_string(m_layers.size())
                            : "make_" + tops.at(0));
    for (const std::string &bottom : bottoms)
        SetName(layer.bottoms[layer.bottomsNumber++], bottom);
    for (const std::string &top : tops)
        SetName(layer.tops[layer.topsNumber++], top);
    m_layers.push_back(layer);
    m_blobs.emplace_back();
    return m_layers.back();
}

void NetworkRecord::AddValues(const std::vector<int> &shape, const Values &values)
{
    BlobModel blob = {1, 1, 1, 1, static_cast<int32_t>(values.size()), nullptr};
    int32_t *const extents[] = {&blob.num, &blob.channels, &blob.height, &blob.width};
    size_t count = 1;
    for (size_t i = 0; i < shape.size(); ++i) {
        *extents[4 - shape.size() + i] = shape[i];
        count *= shape[i];
    }
    if (count != values.size())
        throw std::runtime_error(std::string("wrong number of values for ") + m_layers.back().name);
    m_values.push_back(values);
    blob.data = m_values.back().data();
    m_blobs.back().push_back(blob);
}

void NetworkRecord::Convolution(const std::string &bottom, const std::string &top,
                                const Kernel &kernel, const Values &weights, const Values &bias)
{
    ConvolutionModel &param = Add(LayerType::Convolution, {bottom}, {top}).conv_param;
    param.num_output = kernel.outputs;
    param.kernel_h = param.kernel_w = kernel.size;
    param.stride_h = param.stride_w = kernel.stride;
    param.pad_h = param.pad_w = kernel.pad;
    param.group = kernel.groups;
    AddValues({kernel.outputs, kernel.inputs, kernel.size, kernel.size}, weights);
    AddValues({kernel.outputs}, bias);
}

void NetworkRecord::Product(const std::string &bottom, const std::string &top, int outputs,
                            const Values &weights, const Values &bias)
{
    Add(LayerType::InnerProduct, {bottom}, {top}).innerProductModel.num_output = outputs;
    AddValues({outputs, static_cast<int>(weights.size()) / outputs}, weights);
    AddValues({outputs}, bias);
}

void NetworkRecord::Rectifier(const std::string &blob, const Values &slopes)
{
    Add(LayerType::PReLU, {blob}, {blob});
    AddValues({static_cast<int>(slopes.size())}, slopes);
}

void NetworkRecord::MaximumPooling(const std::string &bottom, const std::string &top, int size,
                                   int stride)
{
    PoolModel &param = Add(LayerType::Pooling, {bottom}, {top}).poolModel;
    param.kernel_h = param.kernel_w = size;
    param.stride_h = param.stride_w = stride;
}

void NetworkRecord::Sum(const Names &bottoms, const std::string &top)
{
    Add(LayerType::Eltwise, bottoms, {top}).eltwiseModel.operation = 1;
}

void NetworkRecord::Split(const std::string &bottom, const Names &tops)
{
    Add(LayerType::Split, {bottom}, tops);
}

void NetworkRecord::Softmax(const std::string &bottom, const std::string &top)
{
    Add(LayerType::Softmax, {bottom}, {top});
}

NetModel NetworkRecord::Structure()
{
    NetModel model = m_model;
    model.layersNumber = static_cast<int32_t>(m_layers.size());
    model.layers = m_layers.data();
    return model;
}

NetModel NetworkRecord::Weights()
{
    m_layersWithValues = m_layers;
    for (size_t i = 0; i < m_layers.size(); ++i) {
        m_layersWithValues[i].blobsNumber = static_cast<int32_t>(m_blobs[i].size());
        m_layersWithValues[i].blobs = m_blobs[i].data();
    }
    NetModel model = Structure();
    model.layers = m_layersWithValues.data();
    return model;
}

void NetworkRecord::Write(std::FILE *file)
{
    if (WriteModelBinary(file, Structure()) != kModelDone ||
        WriteModelBinary(file, Weights()) != kModelDone)
        throw std::runtime_error("can't write the model file");
}
