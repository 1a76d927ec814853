/*
 * Reads three networks from a file or from memory, one behind the other. Each read moves the
 * position on to the next network, so the order pnet, rnet, onet is fixed. A failure ends the
 * chain and leaves the later pointers empty; the constructors don't report it, so IsComplete has
 * to be asked.
 */
#include "face/detect/triscan/mtc_extractor.h"

namespace
{

template <typename... Source>
bool ReadNet(std::shared_ptr<Net<float>> &net, Source... source)
{
    NetRecords records;
    net = records.Read(source...) ? records.Build() : nullptr;
    return net != nullptr;
}

// Four corrections and two probabilities for each position of a colour picture.
bool IsStage(const std::shared_ptr<Net<float>> &net)
{
    if (!net || net->num_outputs() < 2 || net->input_blobs()[0]->channels() != 3)
        return false;
    const Blob<float> &box = *net->output_blobs()[0], &face = *net->output_blobs()[1];
    // GenerateBoundingBox and ClassifyFace walk through both answers with one index, so these need
    // the same number of positions.
    return box.channels() == 4 && face.channels() == 2 && box.count(2) == face.count(2);
}

} // namespace

MTCExtractor::MTCExtractor(const char *path)
{
    if (const ModelFile file = OpenModelFile(path))
        InitPNet(file.get()) && InitRNet(file.get()) && InitONet(file.get());
}

MTCExtractor::MTCExtractor(const unsigned char **cursor, const unsigned char *end)
{
    InitPNetBuffer(cursor, end) && InitRNetBuffer(cursor, end) && InitONetBuffer(cursor, end);
}

MTCExtractor::~MTCExtractor()
{
    DestroyPtr();
}

bool MTCExtractor::InitPNet(std::FILE *file)
{
    return ReadNet(pnet, file);
}

bool MTCExtractor::InitRNet(std::FILE *file)
{
    return ReadNet(rnet, file);
}

bool MTCExtractor::InitONet(std::FILE *file)
{
    return ReadNet(onet, file);
}

bool MTCExtractor::InitPNetBuffer(Cursor cursor, const unsigned char *end)
{
    return ReadNet(pnet, cursor, end);
}

bool MTCExtractor::InitRNetBuffer(Cursor cursor, const unsigned char *end)
{
    return ReadNet(rnet, cursor, end);
}

bool MTCExtractor::InitONetBuffer(Cursor cursor, const unsigned char *end)
{
    return ReadNet(onet, cursor, end);
}

bool MTCExtractor::IsComplete() const
{
    return IsStage(pnet) && IsStage(rnet) && IsStage(onet);
}

void MTCExtractor::DestroyPtr()
{
    // The list holds copies of the shared pointers: the networks are released, but the members
    // still point to them.
    for (const auto &net : {pnet, rnet, onet})
        if (net)
            net->Release();
}
