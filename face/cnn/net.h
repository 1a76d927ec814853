#pragma once

#include "face/cnn/layer.h"

#include <map>
#include <memory>
#include <set>
#include <string>
#include <vector>

// A network for forward passes, built from one record and given its trained values by another. It
// owns its layers and blobs and serves one thread at a time; networks share nothing unless told to.
//
// What is wrong with a network is reported as text and never thrown. One that can't run safely is
// not usable(); a pass that a layer had to give up leaves failed() true.
template <typename Dtype>
class Net
{
public:
    using BlobPointer = std::shared_ptr<Blob<Dtype>>;
    using LayerPointer = std::shared_ptr<Layer<Dtype>>;
    using Blobs = std::vector<Blob<Dtype> *>;

    explicit Net(const NetModel &structure, const Net *root = nullptr);

    // By layer name; layers that only one side has are left out.
    void CopyTrainedLayersFrom(const NetModel &weights);
    void ShareTrainedLayersWith(const Net &other);

    // Layers start to end inclusive, in order. The loss is always 0.
    float ForwardFromTo(int start, int end);
    float ForwardFrom(int start) { return ForwardFromTo(start, LastLayer()); }
    float ForwardTo(int end) { return ForwardFromTo(0, end); }
    const Blobs &ForwardPrefilled(float *loss = nullptr);
    const Blobs &ForwardExtract() { return ForwardPrefilled(); }
    const Blobs &Forward(const Blobs &inputs, float *loss = nullptr);

    // To be called when the shape of the input blob was changed.
    void Reshape();

    bool usable() const { return usable_; }
    bool failed() const { return !usable_ || failed_; }

    const std::string &name() const { return name_; }
    const std::vector<std::string> &layer_names() const { return layer_names_; }
    const std::vector<std::string> &blob_names() const { return blob_names_; }
    const std::vector<BlobPointer> &blobs() const { return blobs_; }
    const std::vector<LayerPointer> &layers() const { return layers_; }
    const std::vector<Blobs> &bottom_vecs() const { return bottom_vecs_; }
    const std::vector<Blobs> &top_vecs() const { return top_vecs_; }
    const std::vector<std::vector<int>> &bottom_id_vecs() const { return bottom_id_vecs_; }
    const std::vector<std::vector<int>> &top_id_vecs() const { return top_id_vecs_; }
    const std::vector<BlobPointer> &params() const { return params_; } // always empty
    int num_inputs() const { return static_cast<int>(input_blobs_.size()); }
    int num_outputs() const { return static_cast<int>(output_blobs_.size()); }
    const Blobs &input_blobs() const { return input_blobs_; }
    const Blobs &output_blobs() const { return output_blobs_; } // in the order of their names
    const std::vector<int> &input_blob_indices() const { return input_blob_indices_; }
    const std::vector<int> &output_blob_indices() const { return output_blob_indices_; }

    bool has_blob(const std::string &name) const { return blob_names_index_.count(name) > 0; }
    bool has_layer(const std::string &name) const { return layer_names_index_.count(name) > 0; }
    BlobPointer blob_by_name(const std::string &name) const;   // empty when there is none
    LayerPointer layer_by_name(const std::string &name) const; // empty when there is none

    const Net *root_net() const { return root_net_; } // for callers; nothing here asks it
    void Release() {}
    void SetNetDevice(int) {}
    int ForwardCheckDevice() const { return 0; }

private:
    struct Wiring; // which names stand for which blobs while the network is built

    bool Init(const NetModel &structure);
    void AppendBottom(const LayerModel &record, int layer, int bottom, Wiring &wiring);
    bool AppendTop(const LayerModel &record, int layer, int top, Wiring *wiring);
    int AddBlob(const std::string &name);
    bool ReshapeLayer(size_t index);
    Layer<Dtype> *FirstLayer(const std::string &name) const;
    int LastLayer() const { return static_cast<int>(layers_.size()) - 1; }

    std::string name_;
    std::vector<LayerPointer> layers_;
    std::vector<std::string> layer_names_;
    std::map<std::string, int> layer_names_index_;
    std::vector<BlobPointer> blobs_;
    std::vector<std::string> blob_names_;
    std::map<std::string, int> blob_names_index_;
    std::vector<Blobs> bottom_vecs_;
    std::vector<std::vector<int>> bottom_id_vecs_;
    std::vector<Blobs> top_vecs_;
    std::vector<std::vector<int>> top_id_vecs_;
    Blobs input_blobs_;
    std::vector<int> input_blob_indices_;
    Blobs output_blobs_;
    std::vector<int> output_blob_indices_;
    std::vector<BlobPointer> params_;
    const Net *root_net_;

    std::vector<int> input_shape_; // that the layers were last shaped for
    bool usable_ = false;
    bool failed_ = false;
};

extern template class Net<float>;
extern template class Net<double>;
