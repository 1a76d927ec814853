#pragma once

#include "face/cnn/net_model.h"

#include <cstdio>
#include <list>
#include <string>
#include <vector>

// Builds a network layer by layer and writes it as model files hold it: a record of its structure,
// then one with the values too. Blobs are named by the caller.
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

    NetworkRecord(const std::string &name, int channels, int height, int width);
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

    void Write(std::FILE *file) const; // throws when the file doesn't take it

private:
    LayerModel &Add(int type, const std::string &name, const Names &bottoms, const Names &tops);
    void AddBlob(LayerModel &layer, const std::vector<int> &shape, const Values &values);

    NetModel m_model = {};
    std::vector<LayerModel> m_layers;
    std::list<std::vector<BlobModel>> m_blobs; // of the layers that have some
    std::list<Values> m_values;
};
