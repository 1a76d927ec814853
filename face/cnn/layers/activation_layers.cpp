#include "face/cnn/layers/activation_layers.h"

#include "face/cnn/checks.h"
#include "face/cnn/kernels.h"

#include <cmath>

template <typename Dtype>
void BNLLLayer<Dtype>::Forward_cpu(const Blobs &bottom, const Blobs &top)
{
    // Written so that no exponential overflows.
    this->ForEach(bottom, top, [](Dtype x) {
        return std::max(x, Dtype(0)) + std::log1p(std::exp(-std::abs(x)));
    });
}

template <typename Dtype>
void DropoutLayer<Dtype>::Forward_cpu(const Blobs &bottom, const Blobs &top)
{
    if (bottom[0] != top[0])
        this->ForEach(bottom, top, [](Dtype x) { return x; });
}

template <typename Dtype>
void ReLULayer<Dtype>::Forward_cpu(const Blobs &bottom, const Blobs &top)
{
    BestKernels<Dtype>().rectify(bottom[0]->count(), this->layer_param_.reluModel.negative_slope,
                                 bottom[0]->cpu_data(), top[0]->mutable_cpu_data());
}

template <typename Dtype>
void SigmoidLayer<Dtype>::Forward_cpu(const Blobs &bottom, const Blobs &top)
{
    this->ForEach(bottom, top, [](Dtype x) { return 1 / (1 + std::exp(-x)); });
}

template <typename Dtype>
void TanHLayer<Dtype>::Forward_cpu(const Blobs &bottom, const Blobs &top)
{
    this->ForEach(bottom, top, [](Dtype x) { return std::tanh(x); });
}

template <typename Dtype>
void PowerLayer<Dtype>::Forward_cpu(const Blobs &bottom, const Blobs &top)
{
    const PowerModel &param = this->layer_param_.powerModel;
    const Dtype power = param.power, scale = param.scale, shift = param.shift;
    if (power == 1)
        this->ForEach(bottom, top, [=](Dtype x) { return shift + scale * x; });
    else
        this->ForEach(bottom, top, [=](Dtype x) { return std::pow(shift + scale * x, power); });
}

template <typename Dtype>
void ThresholdLayer<Dtype>::Forward_cpu(const Blobs &bottom, const Blobs &top)
{
    const Dtype threshold = this->layer_param_.thresholdModel.threshold;
    this->ForEach(bottom, top, [=](Dtype x) { return Dtype(x > threshold); });
}

template <typename Dtype>
void AbsValLayer<Dtype>::Forward_cpu(const Blobs &bottom, const Blobs &top)
{
    this->ForEach(bottom, top, [](Dtype x) { return std::abs(x); });
}

template <typename Dtype>
void ExpLayer<Dtype>::Forward_cpu(const Blobs &bottom, const Blobs &top)
{
    const ExpModel &param = this->layer_param_.expModel;
    const Dtype logarithm = param.base == -1 ? 1 : std::log(static_cast<Dtype>(param.base));
    const Dtype scale = param.scale * logarithm, shift = param.shift * logarithm;
    this->ForEach(bottom, top, [=](Dtype x) { return std::exp(shift + scale * x); });
}

template <typename Dtype>
void ELULayer<Dtype>::Forward_cpu(const Blobs &bottom, const Blobs &top)
{
    this->ForEach(bottom, top, [](Dtype x) { return x > 0 ? x : std::expm1(x); });
}

template <typename Dtype>
void PReLULayer<Dtype>::LayerSetUp(const Blobs &bottom, const Blobs &)
{
    const bool shared = this->layer_param_.preluModel.channel_shared;
    this->MakeBlobs({{shared ? 1 : bottom[0]->channels()}});
}

template <typename Dtype>
void PReLULayer<Dtype>::Forward_cpu(const Blobs &bottom, const Blobs &top)
{
    const bool shared = this->layer_param_.preluModel.channel_shared;
    const int channels = bottom[0]->num_axes() > 1 ? bottom[0]->shape(1) : 1;
    if (!this->HasValues(0, {shared ? 1 : channels}))
        return;
    const Dtype *const slopes = this->blobs_[0]->cpu_data();
    const Dtype *values = bottom[0]->cpu_data();
    Dtype *results = top[0]->mutable_cpu_data();
    const int planes = bottom[0]->count(0, 2), plane = bottom[0]->count(2);
    for (int i = 0; i < planes; ++i, values += plane, results += plane)
        BestKernels<Dtype>().rectify(plane, slopes[shared ? 0 : i % channels], values, results);
}

template <typename Dtype>
void InsanityLayer<Dtype>::CheckAxes(const Blobs &bottom)
{
    Check(bottom[0]->num_axes() >= 2, "bottom[0]->num_axes() >= 2",
          "Number of axes of bottom blob must be >=2.");
}

template <typename Dtype>
void InsanityLayer<Dtype>::LayerSetUp(const Blobs &bottom, const Blobs &)
{
    CheckAxes(bottom);
    lb_ = this->layer_param_.insanityModel.lb;
    ub_ = this->layer_param_.insanityModel.ub;
    Check(ub_ > lb_, "ub_ > lb_", "upper bound must > lower bound.");
    Check(lb_ * ub_ != 0, "lb_ * ub_ != 0", "lower & upper bound must not be 0.");
    mean_divisor_ = (ub_ - lb_) / (std::log(std::abs(ub_)) - std::log(std::abs(lb_)));
}

template <typename Dtype>
void InsanityLayer<Dtype>::Reshape(const Blobs &bottom, const Blobs &top)
{
    CheckAxes(bottom);
    NeuronLayer<Dtype>::Reshape(bottom, top);
}

template <typename Dtype>
void InsanityLayer<Dtype>::Forward_cpu(const Blobs &bottom, const Blobs &top)
{
    const Dtype divisor = mean_divisor_;
    this->ForEach(bottom, top,
                  [=](Dtype x) { return std::max(x, Dtype(0)) + std::min(x, Dtype(0)) / divisor; });
}

BOTH(BNLLLayer)
BOTH(DropoutLayer)
BOTH(ReLULayer)
BOTH(SigmoidLayer)
BOTH(TanHLayer)
BOTH(PowerLayer)
BOTH(ThresholdLayer)
BOTH(AbsValLayer)
BOTH(ExpLayer)
BOTH(ELULayer)
BOTH(PReLULayer)
BOTH(InsanityLayer)
