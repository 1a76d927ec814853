#pragma once

#include "face/cnn/layer_types.h"
#include "face/cnn/net_model.h"

#include <cstdio>
#include <list>
#include <string>
#include <vector>

// Builds a network layer by layer, in the form that model files hold: a record of its structure,
// then one with the values too. Blobs are named by the caller, and layers for what they make.
class NetworkRecord
{
public:
    using Names = std::vector<std::string>;
    using Values = std::vector<float>;

    struct Kernel
    {
        int outputs, inputs; // of each group
        int size;            // both ways
        int stride = 1, pad = 0, groups = 1;
    };

    NetworkRecord(const std::string &name, const std::vector<int> &inputShape);
    NetworkRecord(NetworkRecord &&) = default; // the records point at the values beside them

    void Convolution(const std::string &bottom, const std::string &top, const Kernel &kernel,
                     const Values &weights, const Values &bias);
    void Product(const std::string &bottom, const std::string &top, int outputs,
                 const Values &weights, const Values &bias);
    void Rectifier(const std::string &blob, const Values &slopes); // in place, a slope a channel
    void MaximumPooling(const std::string &bottom, const std::string &top, int size, int stride);
    void Sum(const Names &bottoms, const std::string &top);
    void Split(const std::string &bottom, const Names &tops);
    void Softmax(const std::string &bottom, const std::string &top);

    // Any other layer: with the defaults of its type, and without values. The layer may be changed
    // until the next is added.
    LayerModel &Add(int type, const Names &bottoms, const Names &tops);
    void AddValues(const std::vector<int> &shape, const Values &values); // to the last layer

    // Both are good until something is added.
    NetModel Structure();
    NetModel Weights();

    void Write(std::FILE *file); // throws when the file doesn't take it

private:
    NetModel m_model = {};
    std::vector<LayerModel> m_layers;
    std::vector<LayerModel> m_layersWithValues;  // made by Weights
    std::vector<std::vector<BlobModel>> m_blobs; // of each layer
    std::list<Values> m_values;
};
