#pragma once

#include <cstddef>
#include <cstdint>
#include <cstdio>

// The binary records that networks are stored in: one after another on a stream, little-endian,
// without magic number or length. What stands between a layer's type and its values depends on the
// type: one of the blocks below, byte for byte.

// A flag as it stands in a file: any byte but 0 is true, and is written back as it was.
class StoredFlag
{
public:
    StoredFlag() = default;
    StoredFlag(bool on) : m_byte(on) {}
    operator bool() const { return m_byte != 0; }

private:
    uint8_t m_byte;
};

struct ArgMaxModel
{
    StoredFlag out_max_val;
    uint8_t filler[3];
    int32_t top_k;
};

struct BatchNormModel
{
    float moving_average_fraction;
    float eps;
};

struct BnModel
{
    float eps;
    StoredFlag use_global_stats;
    uint8_t filler[3];
    float momentum;
};

struct ConcatModel
{
    int32_t concat_dim;
};

struct ConvolutionModel
{
    int32_t num_output;
    StoredFlag bias_term;
    uint8_t filler[3];
    int32_t pad_h, pad_w;
    int32_t kernel_h, kernel_w;
    int32_t group;
    int32_t stride_h, stride_w;
};

struct EltwiseModel
{
    int32_t operation; // 0 product, 1 sum, 2 maximum
    StoredFlag stable_prod_grad;
    uint8_t filler[3];
};

struct ExpModel
{
    float base; // -1 means e
    float scale;
    float shift;
};

struct FlattenModel
{
    int32_t axis;
    int32_t end_axis;
};

struct InnerProductModel
{
    int32_t num_output;
    StoredFlag bias_term;
    uint8_t filler[3];
    int32_t axis;
};

struct InsanityModel
{
    float lb;
    float ub;
};

struct LrnModel
{
    int32_t local_size;
    float alpha;
    float beta;
    int32_t norm_region; // 0 across channels, 1 within a channel
    float k;
};

struct LstmModel
{
    int32_t num_output;
    float spare_float;
    int32_t spare_int;
};

struct MvnModel
{
    StoredFlag normalize_variance;
    StoredFlag across_channels;
    uint8_t filler[2];
    float eps;
};

struct PermuteModel
{
    int32_t order_size;
    int32_t order[4];
};

enum PoolMethod : int32_t
{
    POOL_MAX = 0,
    POOL_AVE = 1, // the mean
};

struct PoolModel
{
    int32_t method; // a PoolMethod
    int32_t kernel_h, kernel_w;
    int32_t stride_h, stride_w;
    int32_t pad_h, pad_w;
    StoredFlag global_pooling;
    uint8_t filler[3];
};

struct PowerModel
{
    float power;
    float scale;
    float shift;
};

struct PreluModel
{
    StoredFlag channel_shared;
};

struct ReluModel
{
    float negative_slope;
};

struct ReshapeModel
{
    int32_t dim_count;
    int32_t dim[4]; // 0 keeps the bottom's extent, -1 is found from the rest
    int32_t axis;
    int32_t num_axes;
};

struct ReverseModel
{
    int32_t axis;
};

struct ScaleModel
{
    int32_t axis;
    int32_t num_axes;
    StoredFlag bias_term;
    uint8_t filler[3];
};

struct SliceModel
{
    int32_t slice_dim;
    int32_t axis;
    int32_t slice_point;
};

struct SoftmaxModel
{
    int32_t axis;
};

struct ThresholdModel
{
    float threshold;
};

struct TransposeModel
{
    int32_t dim_size;
    int32_t dim[4];
};

struct BlobModel
{
    int32_t num, channels, height, width;
    int32_t dataSize; // their product
    float *data;
};

constexpr int kNameSize = 64;      // with the closing zero
constexpr int kMostLayerBlobs = 8; // bottoms, and tops

struct LayerModel
{
    char name[kNameSize];
    int32_t bottomsNumber;
    int32_t topsNumber;
    char bottoms[kMostLayerBlobs][kNameSize];
    char tops[kMostLayerBlobs][kNameSize];
    int32_t layerType;

    ArgMaxModel argMaxModel;
    BatchNormModel batchNormModel;
    BnModel bnModel;
    ConcatModel concatModel;
    ConvolutionModel conv_param;
    EltwiseModel eltwiseModel;
    ExpModel expModel;
    FlattenModel flattenModel;
    InnerProductModel innerProductModel;
    InsanityModel insanityModel;
    LrnModel lrnModel;
    LstmModel lstmModel;
    MvnModel mvnModel;
    PermuteModel permuteModel;
    PoolModel poolModel;
    PowerModel powerModel;
    PreluModel preluModel;
    ReluModel reluModel;
    ReshapeModel reshapeModel;
    ReverseModel reverseModel;
    ScaleModel scaleModel;
    SliceModel sliceModel;
    SoftmaxModel softmaxModel;
    ThresholdModel thresholdModel;
    TransposeModel transposeModel;

    int32_t blobsNumber;
    BlobModel *blobs;
};

struct NetModel
{
    char name[kNameSize];
    char inputName[kNameSize];
    int32_t inputShape[4]; // num, channels, height, width
    float inputScale;
    int32_t layersNumber;
    LayerModel *layers;
};

enum ModelResult
{
    kModelDone = 0,
    kModelNoMean = 1,    // the file says that it holds no mean
    kModelBadRecord = 2, // cut short, or a count that can't be; nothing is left to release
    kModelNoStream = 255,
};

// Reads one record and leaves the stream behind it. What it allocates goes with ReleaseNetModel.
int LoadModelBinary(std::FILE *stream, NetModel &model);

// The same from memory, where names stand in plain text. The cursor moves behind the record.
int LoadModelBuffer(const unsigned char **cursor, const unsigned char *end, NetModel &model);

// Also kModelBadRecord when the stream doesn't take everything.
int WriteModelBinary(std::FILE *stream, NetModel model);

void ReleaseNetModel(NetModel model);
void ReleaseBlobModel(BlobModel blob);

// A cleared record with the defaults of every block, for code that builds records itself.
int LayerSetDefault(LayerModel &layer);

// The mean picture that some files carry besides.
int LoadMeanfileBinary(std::FILE *stream, BlobModel &mean);
int WriteMeanfileBinary(std::FILE *stream, BlobModel mean);

// Names are stored with every bit turned round; both functions do that in place.
void EncodeKey(char *text, unsigned char length);
void DecodeKey(char *text, unsigned char length);
