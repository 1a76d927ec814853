#include "face/cnn/net_model.h"

#include "face/cnn/layer_types.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <string>

namespace
{

// The block between a layer's type and its values.
struct Block
{
    int32_t layerType;
    size_t place; // in LayerModel
    size_t size;
};

#define NONE(number, name)
#define BLOCK(number, name, member)                                                                \
    {number, offsetof(LayerModel, member), sizeof(LayerModel::member)},
constexpr Block kBlocks[] = {LAYER_TYPES(NONE, BLOCK)};
#undef NONE
#undef BLOCK

const Block *BlockOf(int32_t layerType)
{
    for (const Block &block : kBlocks)
        if (block.layerType == layerType)
            return &block;
    return nullptr;
}

// Where a record comes from. Read gives all the bytes or fails.
class Source
{
public:
    virtual ~Source() = default;
    virtual bool Read(void *bytes, size_t size) = 0;
    virtual bool AtEnd() = 0;
};

class StreamSource : public Source
{
public:
    explicit StreamSource(std::FILE *stream) : m_stream(stream) {}
    bool Read(void *bytes, size_t size) override
    {
        return std::fread(bytes, 1, size, m_stream) == size;
    }
    bool AtEnd() override
    {
        const int next = std::fgetc(m_stream);
        return next == EOF || std::ungetc(next, m_stream) == EOF;
    }

private:
    std::FILE *m_stream;
};

class MemorySource : public Source
{
public:
    MemorySource(const unsigned char *begin, const unsigned char *end) : m_next(begin), m_end(end)
    {
    }
    bool Read(void *bytes, size_t size) override
    {
        if (size > static_cast<size_t>(m_end - m_next))
            return false;
        std::memcpy(bytes, m_next, size);
        m_next += size;
        return true;
    }
    bool AtEnd() override { return m_next == m_end; }
    const unsigned char *Next() const { return m_next; }

private:
    const unsigned char *m_next;
    const unsigned char *m_end;
};

// Makes room for at least one more record than there are; the new ones are cleared. Arrays grow as
// their content arrives, so that no count in a file takes more memory than the file is worth.
template <typename Record>
bool Grow(Record *&records, int64_t present, int64_t &room, int64_t wanted)
{
    const int64_t larger = std::min(wanted, std::max<int64_t>(2 * room, 16));
    void *memory = std::realloc(records, larger * sizeof(Record));
    if (!memory)
        return false;
    records = static_cast<Record *>(memory);
    std::memset(static_cast<void *>(records + present), 0, (larger - present) * sizeof(Record));
    room = larger;
    return true;
}

class RecordReader
{
public:
    RecordReader(Source &source, bool namesAreTurned) : m_source(source), m_turned(namesAreTurned)
    {
    }

    bool ReadNet(NetModel &model)
    {
        if (!ReadName(model.name) || !ReadName(model.inputName) || !Read(model.inputShape))
            return false;
        model.inputScale = 1.0f;
        if (m_source.AtEnd())
            return true; // the shortest record there is
        int32_t wanted = 0;
        if (!Read(model.inputScale) || !Read(wanted) || wanted < 0)
            return false;
        int64_t room = 0;
        while (model.layersNumber < wanted) {
            if (model.layersNumber == room && !Grow(model.layers, room, room, wanted))
                return false;
            ++model.layersNumber; // counted first: what half a layer holds gets released too
            if (!ReadLayer(model.layers[model.layersNumber - 1]))
                return false;
        }
        return true;
    }

    bool ReadBlob(BlobModel &blob)
    {
        int32_t fields[5];
        if (!Read(fields))
            return false;
        int64_t count = 1;
        for (int i = 0; i < 4; ++i) {
            count *= fields[i];
            if (fields[i] < 0 || count > INT32_MAX)
                return false;
        }
        blob = {fields[0], fields[1], fields[2], fields[3], static_cast<int32_t>(count), nullptr};
        return ReadValues(blob.data, count);
    }

private:
    template <typename Value>
    bool Read(Value &value)
    {
        return m_source.Read(&value, sizeof(value));
    }

    bool ReadName(char (&name)[kNameSize])
    {
        uint8_t length = 0;
        if (!Read(length) || length >= kNameSize || !m_source.Read(name, length))
            return false;
        if (m_turned)
            DecodeKey(name, length);
        return true;
    }

    bool ReadNames(int32_t &count, char (&names)[kMostLayerBlobs][kNameSize])
    {
        if (!Read(count) || count < 0 || count > kMostLayerBlobs)
            return false;
        return std::all_of(names, names + count, [this](auto &name) { return ReadName(name); });
    }

    bool ReadLayer(LayerModel &layer)
    {
        if (!ReadName(layer.name) || !ReadNames(layer.topsNumber, layer.tops) ||
            !ReadNames(layer.bottomsNumber, layer.bottoms) || !Read(layer.layerType))
            return false;
        const Block *block = BlockOf(layer.layerType);
        if (block && !m_source.Read(reinterpret_cast<char *>(&layer) + block->place, block->size))
            return false;
        int32_t wanted = 0;
        if (!Read(wanted))
            return false;
        int64_t room = 0;
        while (layer.blobsNumber < wanted) {
            if (layer.blobsNumber == room && !Grow(layer.blobs, room, room, wanted))
                return false;
            if (!ReadBlob(layer.blobs[layer.blobsNumber++]))
                return false;
        }
        return true;
    }

    bool ReadValues(float *&values, int64_t wanted)
    {
        int64_t present = 0, room = 0;
        while (present < wanted) {
            room = std::min(wanted, std::max<int64_t>(4 * room, 1 << 16));
            void *memory = std::realloc(values, room * sizeof(float));
            if (!memory)
                return false;
            values = static_cast<float *>(memory);
            if (!m_source.Read(values + present, (room - present) * sizeof(float)))
                return false;
            present = room;
        }
        return true;
    }

    Source &m_source;
    const bool m_turned;
};

int LoadModel(RecordReader reader, NetModel &model)
{
    model = {};
    if (reader.ReadNet(model))
        return kModelDone;
    ReleaseNetModel(model);
    model = {};
    return kModelBadRecord;
}

class RecordWriter
{
public:
    explicit RecordWriter(std::FILE *stream) : m_stream(stream) {}

    void WriteNet(const NetModel &model)
    {
        WriteName(model.name);
        WriteName(model.inputName);
        Write(model.inputShape);
        Write(model.inputScale);
        Write(model.layersNumber);
        std::for_each(model.layers, model.layers + model.layersNumber,
                      [this](const LayerModel &layer) { WriteLayer(layer); });
    }

    void WriteBlob(const BlobModel &blob)
    {
        Write(blob.num);
        Write(blob.channels);
        Write(blob.height);
        Write(blob.width);
        Write(blob.dataSize);
        WriteBytes(blob.data, blob.dataSize * sizeof(float));
    }

    template <typename Value>
    void Write(const Value &value)
    {
        WriteBytes(&value, sizeof(value));
    }

    bool Done() { return m_good && std::fflush(m_stream) == 0; }

private:
    void WriteBytes(const void *bytes, size_t size)
    {
        m_good = m_good && (size == 0 || std::fwrite(bytes, 1, size, m_stream) == size);
    }

    void WriteName(const char (&name)[kNameSize])
    {
        std::string text(name, strnlen(name, kNameSize - 1));
        const uint8_t length = static_cast<uint8_t>(text.size());
        EncodeKey(text.data(), length);
        Write(length);
        WriteBytes(text.data(), length);
    }

    void WriteLayer(const LayerModel &layer)
    {
        WriteName(layer.name);
        Write(layer.topsNumber);
        for (int i = 0; i < layer.topsNumber; ++i)
            WriteName(layer.tops[i]);
        Write(layer.bottomsNumber);
        for (int i = 0; i < layer.bottomsNumber; ++i)
            WriteName(layer.bottoms[i]);
        Write(layer.layerType);
        if (const Block *block = BlockOf(layer.layerType))
            WriteBytes(reinterpret_cast<const char *>(&layer) + block->place, block->size);
        Write(layer.blobsNumber);
        for (int i = 0; i < layer.blobsNumber; ++i)
            WriteBlob(layer.blobs[i]);
    }

    std::FILE *m_stream;
    bool m_good = true;
};

} // namespace

int LoadModelBinary(std::FILE *stream, NetModel &model)
{
    if (!stream)
        return kModelNoStream;
    StreamSource source(stream);
    return LoadModel(RecordReader(source, true), model);
}

int LoadModelBuffer(const unsigned char **cursor, const unsigned char *end, NetModel &model)
{
    if (!cursor || !*cursor)
        return kModelNoStream;
    MemorySource source(*cursor, end);
    const int result = LoadModel(RecordReader(source, false), model);
    *cursor = source.Next();
    return result;
}

int WriteModelBinary(std::FILE *stream, NetModel model)
{
    if (!stream)
        return kModelNoStream;
    RecordWriter writer(stream);
    writer.WriteNet(model);
    return writer.Done() ? kModelDone : kModelBadRecord;
}

void ReleaseNetModel(NetModel model)
{
    for (int i = 0; i < model.layersNumber; ++i) {
        for (int k = 0; k < model.layers[i].blobsNumber; ++k)
            ReleaseBlobModel(model.layers[i].blobs[k]);
        std::free(model.layers[i].blobs);
    }
    std::free(model.layers);
}

void ReleaseBlobModel(BlobModel blob)
{
    std::free(blob.data);
}

int LayerSetDefault(LayerModel &layer)
{
    layer = {};
    layer.argMaxModel.top_k = 1;
    layer.batchNormModel = {0.999f, 1e-5f};
    layer.bnModel.eps = 1e-5f;
    layer.bnModel.momentum = 0.9f;
    layer.concatModel.concat_dim = 1;
    layer.conv_param.bias_term = true;
    layer.conv_param.group = 1;
    layer.conv_param.stride_h = layer.conv_param.stride_w = 1;
    layer.eltwiseModel.operation = 2;
    layer.eltwiseModel.stable_prod_grad = true;
    layer.expModel = {-1.0f, 1.0f, 0.0f};
    layer.flattenModel = {1, -1};
    layer.innerProductModel.bias_term = true;
    layer.innerProductModel.axis = 1;
    layer.insanityModel = {5.0f, 10.0f};
    layer.lrnModel = {5, 1.0f, 0.75f, 0, 1.0f};
    layer.lstmModel.spare_int = 1;
    layer.mvnModel.normalize_variance = true;
    layer.mvnModel.eps = 1e-9f;
    layer.poolModel.stride_h = layer.poolModel.stride_w = 1;
    layer.powerModel = {1.0f, 1.0f, 0.0f};
    layer.reshapeModel.dim_count = 4;
    layer.reshapeModel.num_axes = -1;
    layer.scaleModel.axis = layer.scaleModel.num_axes = 1;
    layer.softmaxModel.axis = 1;
    layer.transposeModel.dim_size = 4;
    return kModelDone;
}

int LoadMeanfileBinary(std::FILE *stream, BlobModel &mean)
{
    if (!stream)
        return kModelNoStream;
    mean = {};
    StreamSource source(stream);
    uint8_t present = 0;
    if (!source.Read(&present, 1))
        return kModelBadRecord;
    if (!present)
        return kModelNoMean;
    if (RecordReader(source, true).ReadBlob(mean))
        return kModelDone;
    ReleaseBlobModel(mean);
    mean = {};
    return kModelBadRecord;
}

int WriteMeanfileBinary(std::FILE *stream, BlobModel mean)
{
    if (!stream)
        return kModelNoStream;
    RecordWriter writer(stream);
    const bool present =
        mean.data && mean.dataSize && mean.num && mean.channels && mean.height && mean.width;
    writer.Write<uint8_t>(present);
    if (present)
        writer.WriteBlob(mean);
    return !present ? kModelNoStream : writer.Done() ? kModelDone : kModelBadRecord;
}

void EncodeKey(char *text, unsigned char length)
{
    std::transform(text, text + length, text, [](char c) { return static_cast<char>(~c); });
}

void DecodeKey(char *text, unsigned char length)
{
    EncodeKey(text, length);
}
