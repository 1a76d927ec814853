#include "face/cnn/embedder/yv_extractor.h"

#include "face/cnn/embedder/extractor.h"
#include "face/cnn/threads.h"

#include <cstring>
#include <exception>
#include <thread>

namespace
{

template <typename Source>
void *Create(Source source, int threads)
{
    if (threads == 0)
        SetThreadCount(1);
    else if (threads == 1)
        SetThreadCount(static_cast<int>(std::thread::hardware_concurrency() / 2)); // at least 1
    if (!source)
        return nullptr;
    try {
        auto extractor = std::make_unique<Extractor>(source);
        return extractor->IsReady() ? extractor.release() : nullptr;
    } catch (const std::exception &) { // no memory
        return nullptr;
    }
}

template <typename Result, typename... Arguments>
int Ask(void *handle, Result (Extractor::*question)(Arguments...) const)
{
    return handle ? (static_cast<const Extractor *>(handle)->*question)() : 0;
}

template <typename Method, typename... Arguments>
int Extract(void *handle, Method method, Arguments... arguments)
{
    try {
        return handle ? (static_cast<Extractor *>(handle)->*method)(arguments...) : -1;
    } catch (const std::exception &) { // no memory
        return -1;
    }
}

} // namespace

void *YvExtractorInit(const char *path, int threads)
{
    return Create(path, threads);
}

void *YvExtractorInitF(std::FILE *stream, int threads)
{
    return Create(stream, threads);
}

void YvExtractorRelease(void **handle)
{
    if (!handle || !*handle)
        return;
    Extractor *const extractor = static_cast<Extractor *>(*handle);
    *handle = nullptr;
    extractor->Destroy();
    delete extractor;
}

int YvExtractorGetDim(void *handle)
{
    return Ask(handle, &Extractor::FeatureDim);
}

int YvExtractorGetLength(void *handle)
{
    return YvExtractorGetDim(handle) * static_cast<int>(sizeof(float));
}

int YvExtractorGetShape(void *handle, int *widthHeightChannels)
{
    if (!handle || !widthHeightChannels)
        return -1;
    widthHeightChannels[0] = YvExtractorGetW(handle);
    widthHeightChannels[1] = YvExtractorGetH(handle);
    widthHeightChannels[2] = YvExtractorGetC(handle);
    return 0;
}

int YvExtractorGetW(void *handle)
{
    return Ask(handle, &Extractor::Width);
}

int YvExtractorGetH(void *handle)
{
    return Ask(handle, &Extractor::Height);
}

int YvExtractorGetC(void *handle)
{
    return Ask(handle, &Extractor::Channels);
}

int YvExtractFeature(void *handle, const unsigned char *image, int width, int height, int channels,
                     float *feature)
{
    return Extract(handle, &Extractor::ExtractFeature, image, width, height, channels, feature);
}

int YvExtractFeatureFloat(void *handle, const float *image, int width, int height, int channels,
                          float *feature)
{
    return Extract(handle, &Extractor::ExtractFeatureFloat, image, width, height, channels,
                   feature);
}

int YvExtractFeatureBatch(void *handle, const unsigned char *images, int count, int width,
                          int height, int channels, float *features)
{
    return Extract(handle, &Extractor::ExtractFeature_Batch, images, count, width, height, channels,
                   features);
}

int YvExtractFeatureFloatBatch(void *handle, const float *images, int count, int width, int height,
                               int channels, float *features)
{
    return Extract(handle, &Extractor::ExtractFeature_Float_Batch, images, count, width, height,
                   channels, features);
}

int YvExtractorGetVerson(void *handle, char *version)
{
    if (!handle || !version)
        return -1;
    std::memcpy(version, "1011", 4);
    return 0;
}
