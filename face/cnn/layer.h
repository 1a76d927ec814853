#pragma once

#include "face/cnn/blob.h"
#include "face/cnn/net_model.h"

#include <memory>
#include <string_view>
#include <vector>

// One step of a network: reads its bottoms, writes its tops. The network calls CheckBlobCounts,
// LayerSetUp and Reshape when it is built, Reshape again when its input changes its shape, and
// Forward_cpu on each pass, always on one thread at a time.
//
// A failed check is reported and never thrown. Those after which going on would leave a blob or
// divide by zero make the layer fail; the network then ends its pass.
template <typename Dtype>
class Layer
{
public:
    using Blobs = std::vector<Blob<Dtype> *>;

    // Copies the record and its values; the record may be released then.
    explicit Layer(const LayerModel &record);
    virtual ~Layer() = default;

    virtual void LayerSetUp(const Blobs &, const Blobs &) {}
    virtual bool ShareInParallel() const { return false; }
    virtual void Reshape(const Blobs &bottom, const Blobs &top) = 0;
    virtual const char *type() const { return ""; }
    virtual int ExactNumBottomBlobs() const { return -1; }
    virtual int MinBottomBlobs() const { return -1; }
    virtual int MaxBottomBlobs() const { return -1; }
    virtual int ExactNumTopBlobs() const { return -1; }
    virtual int MinTopBlobs() const { return -1; }
    virtual int MaxTopBlobs() const { return -1; }
    virtual bool EqualNumBottomTopBlobs() const { return false; }
    virtual bool AutoTopBlobs() const { return false; }
    virtual bool AllowForceBackward() const { return true; }
    virtual void Forward_cpu(const Blobs &bottom, const Blobs &top) = 0;
    virtual void CheckBlobCounts(const Blobs &bottom, const Blobs &top);

    std::vector<std::shared_ptr<Blob<Dtype>>> &blobs() { return blobs_; }
    const LayerModel &layer_param() const { return layer_param_; }

    bool failed() const { return failed_; }
    void ClearFailure() { failed_ = false; }

protected:
    void Fail() { failed_ = true; }

    // Check, and the layer fails when it doesn't hold.
    bool Require(bool holds, const char *condition, std::string_view explanation = {});

    // Gives a top its shape, or fails.
    bool ShapeTop(Blob<Dtype> &top, const std::vector<int> &shape);

    // The values that the layer learned, made of zeros unless the record brought some.
    void MakeBlobs(const std::vector<std::vector<int>> &shapes);

    // Whether blob `index` has as many values as this shape; the layer fails otherwise.
    bool HasValues(size_t index, const std::vector<int> &shape);

    LayerModel layer_param_;
    std::vector<std::shared_ptr<Blob<Dtype>>> blobs_;

private:
    bool failed_ = false;
};

// A new layer for the record's type code, or none for a code that is unknown.
template <typename Dtype>
std::unique_ptr<Layer<Dtype>> GetLayer(const LayerModel &record);

// Copies the values of a record, unless one of its extents is 0.
template <typename Dtype>
void CopyValues(const BlobModel &from, Blob<Dtype> &to);

extern template class Layer<float>;
extern template class Layer<double>;
