/*
 * Builds a network from its model and runs it. Init makes blobs and layers in the model's order,
 * connects them by name and shapes each layer before the next one is made. Afterwards weights are
 * copied or shared by layer name, Reshape carries a new input shape through the layers, and
 * ForwardFromTo runs them. Three members guard this: usable_ turns false for good when building or
 * loading fails, failed_ tells about the latest reshape or pass, and input_shape_ is the shape the
 * layers are prepared for, empty when there is none.
 */
#include "face/cnn/net.h"

#include "face/cnn/checks.h"

#include <algorithm>

namespace
{

// Axes that a shape doesn't have count as 1: some layers give every blob four of them.
bool IsSameShape(std::vector<int> a, std::vector<int> b)
{
    const size_t axes = std::max(a.size(), b.size());
    a.resize(axes, 1);
    b.resize(axes, 1);
    return a == b;
}

} // namespace

// Needed only while Init connects the layers. An index stays for good, while a name leaves
// `available` when a layer takes it and returns when a layer writes in place.
template <typename Dtype>
struct Net<Dtype>::Wiring
{
    std::map<std::string, int> index; // of every name so far
    std::set<std::string> available;  // names that no layer took yet: the outputs in the end
};

// A net whose Init stopped early stays as a partly built object; Reshape and ForwardFromTo then
// refuse to work on it.
template <typename Dtype>
Net<Dtype>::Net(const NetModel &structure, const Net *root) : root_net_(root)
{
    usable_ = Init(structure);
}

template <typename Dtype>
bool Net<Dtype>::Init(const NetModel &structure)
{
    name_ = structure.name;
    input_shape_.assign(structure.inputShape, structure.inputShape + 4);
    // The input is the first blob made, so its index is 0, which the wiring below relies on.
    input_blob_indices_.push_back(AddBlob(structure.inputName));
    input_blobs_.push_back(blobs_[0].get());
    if (!blobs_[0]->Reshape(input_shape_))
        return false;
    Wiring wiring;
    wiring.index[structure.inputName] = 0;
    wiring.available.insert(structure.inputName);

    const int count = structure.layersNumber;
    bottom_vecs_.resize(count);
    bottom_id_vecs_.resize(count);
    top_vecs_.resize(count);
    top_id_vecs_.resize(count);
    // The order within a step matters. Bottoms come before tops, so a layer can't take its own new
    // output. Blob counts are checked before LayerSetUp, which may read bottom[0], and the layer
    // is reshaped at once because the next one needs the shapes of its bottoms.
    for (int i = 0; i < count; ++i) {
        const LayerModel &record = structure.layers[i];
        layers_.push_back(GetLayer<Dtype>(record));
        layer_names_.push_back(record.name);
        if (!layers_[i])
            return false;
        for (int k = 0; k < record.bottomsNumber; ++k)
            AppendBottom(record, i, k, wiring);
        for (const Blob<Dtype> *bottom : bottom_vecs_[i])
            if (!Check(bottom->HasShape(), "bottom.HasShape()", "No layer writes that blob."))
                return false;
        for (int k = 0; k < record.topsNumber; ++k)
            if (!AppendTop(record, i, k, &wiring))
                return false;
        Layer<Dtype> &layer = *layers_[i];
        // Fills up missing tops. Without a wiring these blobs are not registered, so no later
        // layer can take them and they don't become outputs.
        if (layer.AutoTopBlobs())
            while (static_cast<int>(top_vecs_[i].size()) <
                   std::max(layer.MinTopBlobs(), layer.ExactNumTopBlobs()))
                AppendTop(record, i, static_cast<int>(top_vecs_[i].size()), nullptr);

        layer.CheckBlobCounts(bottom_vecs_[i], top_vecs_[i]);
        if (!layer.failed())
            layer.LayerSetUp(bottom_vecs_[i], top_vecs_[i]);
        if (layer.failed() || !ReshapeLayer(i))
            return false;
    }

    // The set is sorted, so outputs come in the order of their names and not of the layers. The
    // network's input is among them if no layer took it.
    for (const std::string &name : wiring.available) {
        const int index = wiring.index[name];
        if (!blobs_[index]->HasShape())
            continue; // one too many for its layer
        output_blob_indices_.push_back(index);
        output_blobs_.push_back(blobs_[index].get());
    }
    // Both maps are filled only when all layers succeeded, so lookups by name find nothing in a
    // net that failed to build. Of equal names the last one wins here, while FirstLayer returns
    // the first.
    for (size_t i = 0; i < blob_names_.size(); ++i)
        blob_names_index_[blob_names_[i]] = static_cast<int>(i);
    for (size_t i = 0; i < layer_names_.size(); ++i)
        layer_names_index_[layer_names_[i]] = static_cast<int>(i);
    return true;
}

// The vectors of bottoms and tops keep plain pointers to these blobs. They stay valid while blobs_
// grows, because only the shared pointers move.
template <typename Dtype>
int Net<Dtype>::AddBlob(const std::string &name)
{
    blobs_.push_back(std::make_shared<Blob<Dtype>>());
    blob_names_.push_back(name);
    return static_cast<int>(blobs_.size()) - 1;
}

template <typename Dtype>
void Net<Dtype>::AppendBottom(const LayerModel &record, int layer, int bottom, Wiring &wiring)
{
    const std::string name = record.bottoms[bottom];
    // Nothing is erased if the name is unknown or another layer took it before. In the second case
    // the index still leads to the blob, so both layers read it.
    if (!wiring.available.erase(name))
        Note("LOG FATAL Unknown blob input " + name + " (at index " + std::to_string(bottom) +
             ") to layer " + std::to_string(layer));
    const int index = wiring.index[name]; // the network's input when nobody made that name
    bottom_vecs_[layer].push_back(blobs_[index].get());
    bottom_id_vecs_[layer].push_back(index);
}

// Gives a layer its next top: the bottom's own blob, or a new one. False means that another layer
// has already made that name.
template <typename Dtype>
bool Net<Dtype>::AppendTop(const LayerModel &record, int layer, int top, Wiring *wiring)
{
    const std::string name = wiring && top < record.topsNumber ? record.tops[top] : "(automatic)";
    int index = -1;
    // In place only counts at the same position: top 0 may repeat bottom 0, not bottom 1. This has
    // to be asked before the duplicate test, since the name of a bottom is already in the index.
    if (wiring && top < record.bottomsNumber && name == record.bottoms[top]) {
        index = wiring->index[name]; // in place
    } else if (wiring && wiring->index.count(name)) {
        Note("LOG FATAL Duplicate blobs produced by multiple sources.");
        return false;
    } else {
        index = AddBlob(name);
        if (wiring)
            wiring->index[name] = index;
    }
    top_vecs_[layer].push_back(blobs_[index].get());
    top_id_vecs_[layer].push_back(index);
    // AppendBottom took an in-place name away; here it becomes available again for the next layer.
    if (wiring)
        wiring->available.insert(name);
    return true;
}

template <typename Dtype>
Layer<Dtype> *Net<Dtype>::FirstLayer(const std::string &name) const
{
    const auto found = std::find(layer_names_.begin(), layer_names_.end(), name);
    return found == layer_names_.end() ? nullptr : layers_[found - layer_names_.begin()].get();
}

// Layers are matched by name, and records without a partner are skipped. If a layer has 2 blobs
// and the record 3, the first 2 are copied and the net stays usable; with only 1 in the record
// that one is copied, but the net becomes unusable.
template <typename Dtype>
void Net<Dtype>::CopyTrainedLayersFrom(const NetModel &weights)
{
    for (int i = 0; i < weights.layersNumber; ++i) {
        const LayerModel &source_layer = weights.layers[i];
        Layer<Dtype> *layer = FirstLayer(source_layer.name);
        if (!layer)
            continue;
        const int wanted = static_cast<int>(layer->blobs().size());
        if (!Check(wanted == source_layer.blobsNumber,
                   "target_blobs.size() == source_layer.blobsNumber",
                   std::string("Incompatible number of blobs for layer ") + source_layer.name))
            usable_ = usable_ && wanted < source_layer.blobsNumber;
        for (int k = 0; k < std::min(wanted, source_layer.blobsNumber); ++k)
            CopyValues(source_layer.blobs[k], *layer->blobs()[k]);
    }
}

template <typename Dtype>
void Net<Dtype>::ShareTrainedLayersWith(const Net &other)
{
    for (size_t i = 0; i < other.layers_.size(); ++i) {
        Layer<Dtype> *layer = FirstLayer(other.layer_names_[i]);
        if (!layer)
            continue;
        const auto &source_blobs = other.layers_[i]->blobs();
        if (!Check(layer->blobs().size() == source_blobs.size(),
                   "target_blobs.size() == source_layer->blobs().size()",
                   "Incompatible number of blobs for layer " + other.layer_names_[i]))
            usable_ = usable_ && layer->blobs().size() < source_blobs.size();
        // The blobs take over the source's shape too, so a shape that doesn't suit the layer is
        // not refused here. The normalization layers, for example, ask HasValues in each pass.
        for (size_t k = 0; k < std::min(layer->blobs().size(), source_blobs.size()); ++k) {
            layer->blobs()[k]->ReshapeLike(*source_blobs[k]);
            layer->blobs()[k]->ShareData(*source_blobs[k]);
        }
    }
}

// To be called after the input blob was given another shape. It stops at the first layer that
// fails, since the later ones would build on shapes that are out of date.
template <typename Dtype>
void Net<Dtype>::Reshape()
{
    if (!usable_)
        return;
    input_shape_ = input_blobs_[0]->shape();
    failed_ = false;
    for (size_t i = 0; i < layers_.size() && !failed_; ++i)
        failed_ = !ReshapeLayer(i);
    if (failed_)
        input_shape_.clear(); // no pass until a reshape succeeds
}

template <typename Dtype>
bool Net<Dtype>::ReshapeLayer(size_t index)
{
    const Blobs &bottoms = bottom_vecs_[index], &tops = top_vecs_[index];
    // The shapes are noted before the layer runs, because reshaping an in-place top changes the
    // bottom as well. Going from {8, 16} to {8, 16, 1, 1} passes the test below, {16, 8} doesn't.
    std::vector<std::pair<const Blob<Dtype> *, std::vector<int>>> inPlace;
    for (const Blob<Dtype> *top : tops)
        if (std::find(bottoms.begin(), bottoms.end(), top) != bottoms.end())
            inPlace.emplace_back(top, top->shape());
    layers_[index]->ClearFailure();
    layers_[index]->Reshape(bottoms, tops);
    // A layer that reads and writes one blob can't give it another shape than it reads.
    return !layers_[index]->failed() &&
           std::all_of(inPlace.begin(), inPlace.end(), [](const auto &blob) {
               return Check(IsSameShape(blob.first->shape(), blob.second),
                            "top.shape() == bottom.shape()",
                            "A layer that works in place has to keep the shape.");
           });
}

// Runs layers start to end, both included; a start behind the end runs none. When it starts later
// than layer 0, the first layers' blobs are used as they stand. The result is 0 in any case, so
// success shows only in failed_.
template <typename Dtype>
float Net<Dtype>::ForwardFromTo(int start, int end)
{
    // Both limits are tested on their own lines so that each can report, even if the other fails
    // too.
    const bool startsInside = Check(start >= 0, "start >= 0");
    const bool endsInside = Check(end <= LastLayer(), "end < layers_.size()");
    failed_ = !usable_ || !startsInside || !endsInside || input_shape_.empty();
    if (failed_)
        return 0;

    // An input that was given another shape without a word to the layers is read in the old one.
    Blob<Dtype> &input = *input_blobs_[0];
    const std::vector<int> given = input.shape();
    if (given != input_shape_)
        input.Reshape(input_shape_);
    for (int i = start; i <= end && !failed_; ++i) {
        layers_[i]->ClearFailure();
        layers_[i]->Forward_cpu(bottom_vecs_[i], top_vecs_[i]);
        failed_ = layers_[i]->failed();
    }
    // The caller's shape is put back, also after a failed layer, so that a later Reshape still
    // finds it.
    if (given != input_shape_)
        input.Reshape(given);
    return 0;
}

// The outputs are returned even if the pass failed, and may then hold values from earlier passes.
template <typename Dtype>
const typename Net<Dtype>::Blobs &Net<Dtype>::ForwardPrefilled(float *loss)
{
    const float none = ForwardFrom(0);
    if (loss)
        *loss = none;
    return output_blobs_;
}

template <typename Dtype>
const typename Net<Dtype>::Blobs &Net<Dtype>::Forward(const Blobs &inputs, float *loss)
{
    // Only values are copied, not the shape. A shorter input leaves the rest of the net's input
    // blob as it was, and surplus values are ignored.
    for (size_t i = 0; i < std::min(inputs.size(), input_blobs_.size()); ++i)
        std::copy_n(inputs[i]->cpu_data(), std::min(inputs[i]->count(), input_blobs_[i]->count()),
                    input_blobs_[i]->mutable_cpu_data());
    return ForwardPrefilled(loss);
}

template <typename Dtype>
typename Net<Dtype>::BlobPointer Net<Dtype>::blob_by_name(const std::string &name) const
{
    const auto found = blob_names_index_.find(name);
    return found == blob_names_index_.end() ? nullptr : blobs_[found->second];
}

template <typename Dtype>
typename Net<Dtype>::LayerPointer Net<Dtype>::layer_by_name(const std::string &name) const
{
    const auto found = layer_names_index_.find(name);
    return found == layer_names_index_.end() ? nullptr : layers_[found->second];
}

// The definitions above are in this source file, so these are the two types that other sources can
// link against.
template class Net<float>;
template class Net<double>;
