#pragma once

#include "face/cnn/net.h"

#include <cstdio>
#include <memory>

// Turns pictures into features with a network of a model file. Pictures are rows of pixels without
// gaps, the channels of a pixel side by side; they become planes in the same order of channels, and
// every value is multiplied by the file's scale. Serves one thread at a time.
//
// The network is shaped for each call's size, so any size will do that its layers can work with.
// What doesn't fit gives -1 and leaves the feature alone.
class Extractor
{
public:
    explicit Extractor(const char *path);
    explicit Extractor(std::FILE *stream); // is left behind the two records, and open

    // Whether there is a network; without one every call gives -1.
    bool IsReady() const { return net != nullptr; }

    int ExtractFeature(const unsigned char *image, int width, int height, int channels,
                       float *feature);
    int ExtractFeatureFloat(const float *image, int width, int height, int channels,
                            float *feature);
    int ExtractFeature_Batch(const unsigned char *images, int count, int width, int height,
                             int channels, float *features);
    int ExtractFeature_Float_Batch(const float *images, int count, int width, int height,
                                   int channels, float *features);
    void Destroy();

    int FeatureDim() const { return featureDim; } // floats that the last call wrote
    int Width() const { return width; }
    int Height() const { return height; }
    int Channels() const { return channels; }

private:
    int Init(std::FILE *stream);
    int InitNet(const NetModel &structure, const NetModel &weights);
    template <typename Value>
    int Extract(const Value *images, int count, int width, int height, int channels,
                float *features);

    std::shared_ptr<Net<float>> net;
    int batch = 0;
    int channels = 0, height = 0, width = 0; // of the last call, or what the network was made for
    float scale = 1;
    int featureDim = 0;
    int outputIndex = 0; // among the network's outputs
};
