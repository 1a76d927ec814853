#pragma once

#include "face/cnn/layers/layer_macros.h"
#include "face/cnn/layers/neuron_layer.h"

// Layers that put each value through one function.

#define NEURON_LAYER(text) LAYER_MEMBERS_ON(NeuronLayer, text)

// ln(1 + e^x)
template <typename Dtype>
class BNLLLayer : public NeuronLayer<Dtype>
{
    NEURON_LAYER("BNLL")
};

// a copy; it matters only while a network learns.
template <typename Dtype>
class DropoutLayer : public NeuronLayer<Dtype>
{
    NEURON_LAYER("Dropout")
};

// values below zero times negative_slope
template <typename Dtype>
class ReLULayer : public NeuronLayer<Dtype>
{
    NEURON_LAYER("ReLU")
};

// 1 / (1 + e^-x)
template <typename Dtype>
class SigmoidLayer : public NeuronLayer<Dtype>
{
    NEURON_LAYER("Sigmoid")
};

template <typename Dtype>
class TanHLayer : public NeuronLayer<Dtype>
{
    NEURON_LAYER("TanH")
};

// (shift + scale * x) ^ power
template <typename Dtype>
class PowerLayer : public NeuronLayer<Dtype>
{
    NEURON_LAYER("Power")
};

// 1 above the threshold, else 0
template <typename Dtype>
class ThresholdLayer : public NeuronLayer<Dtype>
{
    NEURON_LAYER("Threshold")
};

template <typename Dtype>
class AbsValLayer : public NeuronLayer<Dtype>
{
    NEURON_LAYER("AbsVal")
};

// base ^ (shift + scale * x)
template <typename Dtype>
class ExpLayer : public NeuronLayer<Dtype>
{
    NEURON_LAYER("Exp")
};

// e^x - 1 below zero
template <typename Dtype>
class ELULayer : public NeuronLayer<Dtype>
{
    NEURON_LAYER("ELU")
};

// values below zero times a slope that was learned, one for each channel or one for all
template <typename Dtype>
class PReLULayer : public NeuronLayer<Dtype>
{
    NEURON_LAYER("PReLU")
    void LayerSetUp(const Blobs &bottom, const Blobs &top) override;
};

// values below zero divided by the mean of the divisors between two bounds
template <typename Dtype>
class InsanityLayer : public NeuronLayer<Dtype>
{
    NEURON_LAYER("Insanity")
    void LayerSetUp(const Blobs &bottom, const Blobs &top) override;
    void Reshape(const Blobs &bottom, const Blobs &top) override;

private:
    static void CheckAxes(const Blobs &bottom);

    Dtype lb_ = 0, ub_ = 0;
    Dtype mean_divisor_ = 0;
};

#undef NEURON_LAYER
