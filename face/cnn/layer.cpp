#include "face/cnn/layer.h"

#include "face/cnn/checks.h"

#include <algorithm>
#include <functional>
#include <numeric>
#include <string>

template <typename Dtype>
Layer<Dtype>::Layer(const LayerModel &record) : layer_param_(record)
{
    layer_param_.blobs = nullptr; // the record may be gone when somebody looks
    for (int i = 0; i < record.blobsNumber; ++i) {
        blobs_.push_back(std::make_shared<Blob<Dtype>>());
        CopyValues(record.blobs[i], *blobs_.back());
    }
}

template <typename Dtype>
void Layer<Dtype>::CheckBlobCounts(const Blobs &bottom, const Blobs &top)
{
    struct Rule
    {
        int wanted; // -1: no such rule
        int present;
        bool holds;
        const char *condition;
        const char *verb;
        const char *blobs;
    };
    const int bottoms = static_cast<int>(bottom.size()), tops = static_cast<int>(top.size());
    const int exactBottoms = ExactNumBottomBlobs(), exactTops = ExactNumTopBlobs();
    const int minBottoms = MinBottomBlobs(), minTops = MinTopBlobs();
    const int maxBottoms = MaxBottomBlobs(), maxTops = MaxTopBlobs();
    const char *const inputs = " bottom blob(s) as input.", *const outputs =
                                                                " top blob(s) as output.";
    const Rule rules[] = {
        {exactBottoms, bottoms, exactBottoms == bottoms, "ExactNumBottomBlobs() == bottom.size()",
         " Layer takes ", inputs},
        {minBottoms, bottoms, minBottoms <= bottoms, "MinBottomBlobs() <= bottom.size()",
         " Layer takes at least ", inputs},
        {maxBottoms, bottoms, maxBottoms >= bottoms, "MaxBottomBlobs() >= bottom.size()",
         " Layer takes at most ", inputs},
        {exactTops, tops, exactTops == tops, "ExactNumTopBlobs() == top.size()", " Layer produces ",
         outputs},
        {minTops, tops, minTops <= tops, "MinTopBlobs() <= top.size()", " Layer produces at least ",
         outputs},
        {maxTops, tops, maxTops >= tops, "MaxTopBlobs() >= top.size()", " Layer produces at most ",
         outputs},
    };
    // Blobs too many are left alone; with too few the layer can't work.
    for (const Rule &rule : rules)
        if (rule.wanted >= 0 &&
            !Check(rule.holds, rule.condition,
                   type() + std::string(rule.verb) + std::to_string(rule.wanted) + rule.blobs))
            failed_ = failed_ || rule.present < rule.wanted;
    if (EqualNumBottomTopBlobs() &&
        !Check(bottoms == tops, "bottom.size() == top.size()",
               type() + std::string(" Layer produces one top blob as output for each "
                                    "bottom blob input.")))
        failed_ = failed_ || tops < bottoms;
}

template <typename Dtype>
bool Layer<Dtype>::Require(bool holds, const char *condition, std::string_view explanation)
{
    if (!Check(holds, condition, explanation))
        failed_ = true;
    return holds;
}

template <typename Dtype>
bool Layer<Dtype>::ShapeTop(Blob<Dtype> &top, const std::vector<int> &shape)
{
    const bool done = top.Reshape(shape);
    failed_ = failed_ || !done;
    return done;
}

template <typename Dtype>
void Layer<Dtype>::MakeBlobs(const std::vector<std::vector<int>> &shapes)
{
    if (!blobs_.empty()) {
        Note("LOG INFO Skipping parameter initialization");
        return;
    }
    for (const std::vector<int> &shape : shapes) {
        blobs_.push_back(std::make_shared<Blob<Dtype>>());
        if (!blobs_.back()->Reshape(shape))
            failed_ = true;
        else
            Check(blobs_.back()->count() > 0, "count");
    }
}

template <typename Dtype>
bool Layer<Dtype>::HasValues(size_t index, const std::vector<int> &shape)
{
    const double count = std::accumulate(shape.begin(), shape.end(), 1.0, std::multiplies<>());
    return Require(index < blobs_.size() && blobs_[index]->count() == count,
                   "blobs_[index]->count() == expected", "The layer's values don't fit its input.");
}

template <typename Dtype>
void CopyValues(const BlobModel &from, Blob<Dtype> &to)
{
    if (!from.num || !from.channels || !from.height || !from.width)
        return;
    if (to.Reshape(from.num, from.channels, from.height, from.width) && to.count() == from.dataSize)
        std::copy_n(from.data, from.dataSize, to.mutable_cpu_data());
}

template class Layer<float>;
template class Layer<double>;
template void CopyValues(const BlobModel &, Blob<float> &);
template void CopyValues(const BlobModel &, Blob<double> &);
