#include "face/cnn/net_records.h"

NetRecords::~NetRecords()
{
    ReleaseNetModel(m_structure);
    ReleaseNetModel(m_weights);
}

bool NetRecords::Read(std::FILE *stream)
{
    return LoadModelBinary(stream, m_structure) == kModelDone &&
           LoadModelBinary(stream, m_weights) == kModelDone;
}

bool NetRecords::Read(const unsigned char **cursor, const unsigned char *end)
{
    return LoadModelBuffer(cursor, end, m_structure) == kModelDone &&
           LoadModelBuffer(cursor, end, m_weights) == kModelDone;
}

std::shared_ptr<Net<float>> NetRecords::Build(const NetModel &structure, const NetModel &weights)
{
    auto net = std::make_shared<Net<float>>(structure);
    if (net->usable())
        net->CopyTrainedLayersFrom(weights);
    return net->usable() ? net : nullptr;
}

ModelFile OpenModelFile(const char *path)
{
    return ModelFile(std::fopen(path, "rb"), std::fclose);
}

std::shared_ptr<Net<float>> LoadNet(const char *path)
{
    const ModelFile file = OpenModelFile(path);
    NetRecords records;
    return records.Read(file.get()) ? records.Build() : nullptr;
}
