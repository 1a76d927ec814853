/*
 * The five layers here share one pattern: Reshape gives the top the bottom's shape, and
 * Forward_cpu fills it from the bottom and the layer's parameters. Where there are learned values,
 * LayerSetUp makes their blobs, and Forward_cpu returns before writing if HasValues refuses one
 * that it needs. LRNLayer and ScaleLayer also keep sizes or axes found in Reshape, so a new input
 * shape needs a Reshape before the next pass. The loops walk memory by sample, channel and place,
 * and read what they need before they overwrite it, so the top may be the first bottom itself.
 */
#include "face/cnn/layers/normalization_layers.h"

#include "face/cnn/checks.h"

#include <algorithm>
#include <cmath>

template <typename Dtype>
void LRNLayer<Dtype>::Reshape(const Blobs &bottom, const Blobs &top)
{
    const int size = this->layer_param_.lrnModel.local_size;
    // The size has to be odd so that a window has its own value in the middle: 5 reaches 2 to each
    // side. After a refusal the sizes kept for Forward_cpu stay as they were.
    if (!this->Require(bottom[0]->num_axes() == 4, "4 == bottom[0]->num_axes()",
                       "Input must have 4 axes, corresponding to (num, channels, height, width)") ||
        !this->Require(size > 0 && size % 2 == 1, "size_ % 2 == 1",
                       "LRN only supports odd values for local_size"))
        return;
    channels_ = bottom[0]->channels();
    height_ = bottom[0]->height();
    width_ = bottom[0]->width();
    this->ShapeTop(*top[0], std::vector<int>(bottom[0]->shape()));
}

// Adds whole planes at a time: channel c gets those of channels c - reach to c + reach, cut off at
// the first and last channel. With local_size 5, channel 0 gets channels 0, 1 and 2. It only adds,
// so `sums` has to come in as zeros.
template <typename Dtype>
void LRNLayer<Dtype>::SumChannels(const Dtype *squares, Dtype *sums) const
{
    const int reach = this->layer_param_.lrnModel.local_size / 2, plane = height_ * width_;
    // The upper bound is counted in 64 bits, because c + reach could leave the range of int when
    // local_size is huge.
    for (int c = 0; c < channels_; ++c)
        for (int k = std::max(0, c - reach);
             k <= std::min<int64_t>(channels_ - 1, int64_t(c) + reach); ++k)
            for (int i = 0; i < plane; ++i)
                sums[c * plane + i] += squares[k * plane + i];
}

template <typename Dtype>
void LRNLayer<Dtype>::SumNeighbourhood(const Dtype *squares, Dtype *sums) const
{
    // A reach of the longer side already covers the whole plane from any place, so the cap changes
    // no sum, and it keeps y + reach and x + reach from overflowing.
    const int reach =
        std::min(this->layer_param_.lrnModel.local_size / 2, std::max(height_, width_));
    for (int c = 0; c < channels_; ++c, squares += height_ * width_)
        for (int y = 0; y < height_; ++y)
            for (int x = 0; x < width_; ++x, ++sums)
                for (int i = std::max(0, y - reach); i <= std::min(height_ - 1, y + reach); ++i)
                    for (int k = std::max(0, x - reach); k <= std::min(width_ - 1, x + reach); ++k)
                        *sums += squares[i * width_ + k];
}

template <typename Dtype>
void LRNLayer<Dtype>::Forward_cpu(const Blobs &bottom, const Blobs &top)
{
    const LrnModel &param = this->layer_param_.lrnModel;
    const bool within = param.norm_region == 1;
    const Dtype size = param.local_size, beta = param.beta;
    const Dtype shift = within ? 1 : param.k;
    // The divisor is the full window, 25 cells or 5 channels for a size of 5, even at the borders
    // where fewer squares are summed.
    const Dtype factor = param.alpha / (within ? size * size : size);
    const int samples = top[0]->num(), count = top[0]->count(1);
    const Dtype *from = bottom[0]->cpu_data();
    Dtype *to = top[0]->mutable_cpu_data();
    std::vector<Dtype> squares(count), sums;
    for (int n = 0; n < samples; ++n, from += count, to += count) {
        // The squares of a whole sample are set aside first, since neighbours still need them
        // after to[i] has been written in place.
        std::transform(from, from + count, squares.begin(), [](Dtype x) { return x * x; });
        sums.assign(count, 0);
        if (within)
            SumNeighbourhood(squares.data(), sums.data());
        else
            SumChannels(squares.data(), sums.data());
        for (int i = 0; i < count; ++i)
            to[i] = from[i] * std::pow(shift + factor * sums[i], -beta);
    }
}

template <typename Dtype>
void MVNLayer<Dtype>::Reshape(const Blobs &bottom, const Blobs &top)
{
    this->ShapeTop(*top[0], std::vector<int>(bottom[0]->shape()));
}

template <typename Dtype>
void MVNLayer<Dtype>::Forward_cpu(const Blobs &bottom, const Blobs &top)
{
    const MvnModel &param = this->layer_param_.mvnModel;
    // A part is what shares one mean. For a 2x3x4x5 input that is 2 samples of 60 values across
    // channels, or else 6 planes of 20.
    const int parts = bottom[0]->count(0, param.across_channels ? 1 : 2);
    // An input without parts gets size 0 instead of a division by zero, and the loop below then
    // does nothing.
    const int size = parts ? bottom[0]->count() / parts : 0;
    const Dtype *from = bottom[0]->cpu_data();
    Dtype *to = top[0]->mutable_cpu_data();
    for (int i = 0; i < parts && size; ++i, from += size, to += size) {
        double sum = 0, squares = 0;
        for (int k = 0; k < size; ++k)
            sum += from[k];
        const Dtype mean = static_cast<Dtype>(sum / size);
        // The mean has to be complete before this pass, which writes the distances and sums their
        // squares at once. The sums are kept in double so that long parts lose less precision.
        for (int k = 0; k < size; ++k) {
            to[k] = from[k] - mean;
            squares += static_cast<double>(to[k]) * to[k];
        }
        if (!param.normalize_variance)
            continue;
        // Here eps is added to the root, not under it as in BatchNormLayer. With a positive eps a
        // constant part gives 0 / eps = 0.
        const Dtype deviation = static_cast<Dtype>(std::sqrt(squares / size)) + param.eps;
        for (int k = 0; k < size; ++k)
            to[k] /= deviation;
    }
}

template <typename Dtype>
void BatchNormLayer<Dtype>::LayerSetUp(const Blobs &bottom, const Blobs &)
{
    const int channels = bottom[0]->num_axes() > 1 ? bottom[0]->shape(1) : 1;
    // Blob 0 holds a mean and blob 1 a variance for each channel; blob 2 is one weight that both
    // are divided by in Forward_cpu.
    this->MakeBlobs({{channels}, {channels}, {1}});
}

template <typename Dtype>
void BatchNormLayer<Dtype>::Reshape(const Blobs &bottom, const Blobs &top)
{
    this->ShapeTop(*top[0], std::vector<int>(bottom[0]->shape()));
}

template <typename Dtype>
void BatchNormLayer<Dtype>::Forward_cpu(const Blobs &bottom, const Blobs &top)
{
    const int channels = bottom[0]->num_axes() > 1 ? bottom[0]->shape(1) : 1;
    if (!this->HasValues(0, {channels}) || !this->HasValues(1, {channels}) ||
        !this->HasValues(2, {1}))
        return;
    // The stored statistics are sums scaled by the weight: a stored 8 with weight 4 means 2. A
    // weight of 0 turns mean and variance into 0, which leaves only eps under the root.
    const Dtype weight = this->blobs_[2]->cpu_data()[0], factor = weight == 0 ? 0 : 1 / weight;
    const Dtype eps = this->layer_param_.batchNormModel.eps;
    const int planes = bottom[0]->count(0, 2), plane = bottom[0]->count(2);
    const Dtype *from = bottom[0]->cpu_data();
    Dtype *to = top[0]->mutable_cpu_data();
    // Planes follow each other channel by channel within a sample, so i % channels is the channel:
    // with 3 channels, plane 4 is channel 1 of the second sample.
    for (int i = 0; i < planes; ++i, from += plane, to += plane) {
        const Dtype mean = this->blobs_[0]->cpu_data()[i % channels] * factor;
        const Dtype deviation = std::sqrt(this->blobs_[1]->cpu_data()[i % channels] * factor + eps);
        for (int k = 0; k < plane; ++k)
            to[k] = (from[k] - mean) / deviation;
    }
}

// Finds the axes [axis_, end_) that the factors belong to. A negative axis counts from the back,
// so -1 of 4 axes is 3. LayerSetUp needs the range to size the blobs, and Reshape finds it again
// because the input may have changed.
template <typename Dtype>
bool ScaleLayer<Dtype>::FindAxes(const Blobs &bottom)
{
    const ScaleModel &param = this->layer_param_.scaleModel;
    const int axes = bottom[0]->num_axes();
    const int64_t scaled = bottom.size() > 1 ? bottom[1]->num_axes() : param.num_axes;
    axis_ = param.axis < 0 ? param.axis + axes : param.axis;
    // A count of -1 means all axes to the end. Other negative counts put end_ before axis_ and are
    // refused below; a huge one is capped at INT32_MAX and refused for passing the last axis.
    end_ = scaled == -1 ? axes : static_cast<int>(std::min<int64_t>(axis_ + scaled, INT32_MAX));
    return this->Require(axis_ >= 0 && axis_ <= end_ && end_ <= axes,
                         "bottom[0]->num_axes() >= axis_ + num_axes",
                         "scale blob's shape extends past bottom[0]'s shape when applied");
}

template <typename Dtype>
void ScaleLayer<Dtype>::LayerSetUp(const Blobs &bottom, const Blobs &)
{
    if (!FindAxes(bottom))
        return;
    const std::vector<int> &shape = bottom[0]->shape();
    const std::vector<int> scaled(shape.begin() + axis_, shape.begin() + end_);
    // The vector starts with one shape if the factors are learned and with none if they come from
    // the second bottom, so the shift is blob 1 or blob 0.
    std::vector<std::vector<int>> shapes(bottom.size() == 1, scaled);
    if (this->layer_param_.scaleModel.bias_term)
        shapes.push_back(scaled);
    this->MakeBlobs(shapes);
}

template <typename Dtype>
void ScaleLayer<Dtype>::Reshape(const Blobs &bottom, const Blobs &top)
{
    if (FindAxes(bottom))
        this->ShapeTop(*top[0], std::vector<int>(bottom[0]->shape()));
}

template <typename Dtype>
void ScaleLayer<Dtype>::Forward_cpu(const Blobs &bottom, const Blobs &top)
{
    const bool learned = bottom.size() == 1, shifts = this->layer_param_.scaleModel.bias_term;
    const int factors = bottom[0]->count(axis_, end_), places = bottom[0]->count(end_);
    // Only the number of factors is compared, not the shape of the second bottom. It has to match
    // before the loop, which indexes up to factors - 1.
    if (learned ? !this->HasValues(0, {factors})
                : !this->Require(bottom[1]->count() == factors, "bottom[1]->count() == scale_dim_"))
        return;
    // `learned` serves as the index of the shift's blob: 1 behind learned factors, 0 without them.
    if (shifts && !this->HasValues(learned, {factors}))
        return;
    const Dtype *const scale = learned ? this->blobs_[0]->cpu_data() : bottom[1]->cpu_data();
    const Dtype *const shift = shifts ? this->blobs_[learned]->cpu_data() : nullptr;
    const Dtype *from = bottom[0]->cpu_data();
    Dtype *to = top[0]->mutable_cpu_data();
    // With a 2x3x4x5 input and factors for axis 1 there are 6 parts of 20 places and 3 factors;
    // part 4 takes factor 1.
    const int parts = bottom[0]->count(0, end_);
    for (int i = 0; i < parts; ++i, from += places, to += places) {
        const Dtype factor = scale[i % factors], offset = shift ? shift[i % factors] : 0;
        for (int k = 0; k < places; ++k)
            to[k] = from[k] * factor + offset;
    }
}

template <typename Dtype>
void BNLayer<Dtype>::LayerSetUp(const Blobs &bottom, const Blobs &)
{
    // This has to be asked before MakeBlobs, as only new blobs may get the starting variance of 1;
    // values that were already there must not be overwritten.
    const bool isNew = this->blobs_.empty();
    // The blobs are, in order, factor, shift, mean and variance, with one value for each channel.
    this->MakeBlobs(std::vector<std::vector<int>>(4, {1, bottom[0]->channels(), 1, 1}));
    if (isNew && !this->failed())
        std::fill_n(this->blobs_[3]->mutable_cpu_data(), this->blobs_[3]->count(), Dtype(1));
}

template <typename Dtype>
void BNLayer<Dtype>::Reshape(const Blobs &bottom, const Blobs &top)
{
    // The top gets four axes even if the bottom has fewer.
    this->ShapeTop(*top[0], {bottom[0]->num(), bottom[0]->channels(), bottom[0]->height(),
                             bottom[0]->width()});
}

// Averages the means of the single images, which equals the mean of all values because the planes
// are equally large. It divides by images and plane, so neither may be 0; Forward_cpu skips empty
// tops for that reason.
template <typename Dtype>
template <typename Function>
Dtype BNLayer<Dtype>::MeanOf(const Blob<Dtype> &blob, int channel, Function function)
{
    const int images = blob.num(), plane = blob.count(2);
    double mean = 0;
    for (int n = 0; n < images; ++n) {
        const Dtype *const values = blob.cpu_data() + blob.offset(n, channel);
        double sum = 0;
        for (int i = 0; i < plane; ++i)
            sum += function(values[i]);
        mean += sum / plane;
    }
    return static_cast<Dtype>(mean / images);
}

template <typename Dtype>
void BNLayer<Dtype>::Forward_cpu(const Blobs &bottom, const Blobs &top)
{
    const bool stored = this->layer_param_.bnModel.use_global_stats;
    const int channels = top[0]->channels(), plane = top[0]->count(2);
    // The stored mean and variance, blobs 2 and 3, are needed only when they replace the input's
    // own.
    for (int i = 0; i < (stored ? 4 : 2); ++i)
        if (!this->HasValues(i, {channels}))
            return;
    // Goes channel by channel through all images, because both statistics of a channel have to be
    // known before its first value is overwritten in place. Values 1 and 3 have mean 2 and
    // variance 1 and become -1 and 1 before factor and shift.
    for (int c = 0; c < channels && top[0]->count(); ++c) {
        const Dtype mean = stored ? this->blobs_[2]->cpu_data()[c]
                                  : MeanOf(*bottom[0], c, [](Dtype x) { return x; });
        const Dtype variance =
            stored ? this->blobs_[3]->cpu_data()[c]
                   : MeanOf(*bottom[0], c, [mean](Dtype x) { return (x - mean) * (x - mean); });
        const Dtype deviation = std::sqrt(variance);
        const Dtype scale = this->blobs_[0]->cpu_data()[c], shift = this->blobs_[1]->cpu_data()[c];
        for (int n = 0; n < top[0]->num(); ++n) {
            const Dtype *const from = bottom[0]->cpu_data() + bottom[0]->offset(n, c);
            Dtype *const to = top[0]->mutable_cpu_data() + top[0]->offset(n, c);
            for (int i = 0; i < plane; ++i) {
                const Dtype distance = from[i] - mean;
                // A channel that never changes has neither distance nor deviation.
                to[i] = (distance == 0 ? 0 : distance / deviation) * scale + shift;
            }
        }
    }
}

BOTH(LRNLayer)
BOTH(MVNLayer)
BOTH(BatchNormLayer)
BOTH(ScaleLayer)
BOTH(BNLayer)
