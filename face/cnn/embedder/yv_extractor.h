#pragma once

#include <stdio.h>

// What libembedder offers to programs that load it. Nothing here throws.
//
// A handle serves one thread at a time. Pictures are rows of pixels without gaps with 1 to 3
// channels side by side; pictures of a batch follow each other, and so do their features. The
// caller's buffer must hold the feature: YvExtractorGetLength bytes for pictures of the size that
// the network was made for, which the getters tell until the first call.
#ifdef __cplusplus
extern "C" {
#endif

// A new handle, or null when the file or stream doesn't hold a network that can run; the one for
// faces is model_feature192.bin, which lies beside libfacematch.so. threads is 0 for one thread and
// 1 for half of the processors; it holds for all handles of the process, and any other value leaves
// it as it is.
void *YvExtractorInit(const char *path, int threads);
void *YvExtractorInitF(FILE *stream, int threads); // read from where it stands, and left open
void YvExtractorRelease(void **handle);            // which is null then

int YvExtractorGetDim(void *handle);    // floats of the last feature
int YvExtractorGetLength(void *handle); // its bytes
int YvExtractorGetShape(void *handle, int *widthHeightChannels);
int YvExtractorGetW(void *handle);
int YvExtractorGetH(void *handle);
int YvExtractorGetC(void *handle);

// 0, or -1 and the buffer is as it was: the picture doesn't fit the network.
int YvExtractFeature(void *handle, const unsigned char *image, int width, int height, int channels,
                     float *feature);
int YvExtractFeatureFloat(void *handle, const float *image, int width, int height, int channels,
                          float *feature);
int YvExtractFeatureBatch(void *handle, const unsigned char *images, int count, int width,
                          int height, int channels, float *features);
int YvExtractFeatureFloatBatch(void *handle, const float *images, int count, int width, int height,
                               int channels, float *features);

// Writes four characters without a closing zero.
int YvExtractorGetVerson(void *handle, char *version);

#ifdef __cplusplus
}
#endif
