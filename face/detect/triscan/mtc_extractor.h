#pragma once

#include "face/cnn/net_records.h"

#include <memory>

// The networks of the three stages, one set for one thread. A model file holds them one after
// another.
class MTCExtractor
{
public:
    explicit MTCExtractor(const char *path);
    MTCExtractor(const unsigned char **cursor, const unsigned char *end); // moves the cursor on
    ~MTCExtractor();

    // Whether all three are there and say what the detector asks for.
    bool IsComplete() const;

    std::shared_ptr<Net<float>> pnet, rnet, onet;

private:
    using Cursor = const unsigned char **;

    // Each reads the next network; false when it is damaged, and nothing can be read behind it.
    bool InitPNet(std::FILE *file);
    bool InitRNet(std::FILE *file);
    bool InitONet(std::FILE *file);
    bool InitPNetBuffer(Cursor cursor, const unsigned char *end);
    bool InitRNetBuffer(Cursor cursor, const unsigned char *end);
    bool InitONetBuffer(Cursor cursor, const unsigned char *end);
    void DestroyPtr();
};
