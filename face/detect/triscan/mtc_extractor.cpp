#include "face/detect/triscan/mtc_extractor.h"

namespace
{

template <typename... Source>
std::shared_ptr<Net<float>> ReadNet(Source... source)
{
    NetRecords records;
    return records.Read(source...) ? records.Build() : nullptr;
}

// Four corrections and two probabilities for each position of a colour picture.
bool IsStage(const std::shared_ptr<Net<float>> &net)
{
    if (!net || net->num_outputs() != 2 || net->input_blobs()[0]->channels() != 3)
        return false;
    const Blob<float> &box = *net->output_blobs()[0], &face = *net->output_blobs()[1];
    return box.channels() == 4 && face.channels() == 2 && box.count(2) == face.count(2);
}

} // namespace

MTCExtractor::MTCExtractor(const char *path)
{
    if (const ModelFile file = OpenModelFile(path))
        Init(file.get());
}

MTCExtractor::MTCExtractor(const unsigned char **cursor, const unsigned char *end)
{
    Init(cursor, end);
}

MTCExtractor::~MTCExtractor()
{
    DestroyPtr();
}

template <typename... Source>
void MTCExtractor::Init(Source... source)
{
    // Behind a damaged record nothing can be read.
    if ((pnet = ReadNet(source...)) && (rnet = ReadNet(source...)))
        onet = ReadNet(source...);
}

bool MTCExtractor::IsComplete() const
{
    return IsStage(pnet) && IsStage(rnet) && IsStage(onet);
}

void MTCExtractor::DestroyPtr()
{
    for (const auto &net : {pnet, rnet, onet})
        if (net)
            net->Release();
}
