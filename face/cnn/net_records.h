#pragma once

#include "face/cnn/net.h"

#include <cstdio>
#include <memory>

// Closes itself; none when it can't be opened.
using ModelFile = std::unique_ptr<std::FILE, int (*)(std::FILE *)>;
ModelFile OpenModelFile(const char *path);

// The pair of records that stands for one network in a model file: its structure, then its values.
class NetRecords
{
public:
    NetRecords() = default;
    ~NetRecords();
    NetRecords(const NetRecords &) = delete;
    NetRecords &operator=(const NetRecords &) = delete;

    // Once. False when one of the two is damaged.
    bool Read(std::FILE *stream);
    bool Read(const unsigned char **cursor, const unsigned char *end);

    // The network with its values; none when it can't run safely.
    std::shared_ptr<Net<float>> Build() const { return Build(m_structure, m_weights); }
    static std::shared_ptr<Net<float>> Build(const NetModel &structure, const NetModel &weights);

    const NetModel &structure() const { return m_structure; }
    const NetModel &weights() const { return m_weights; }

private:
    NetModel m_structure = {};
    NetModel m_weights = {};
};

// A network of a program's own model files; none when the file isn't there or is damaged.
std::shared_ptr<Net<float>> LoadNet(const char *path);
