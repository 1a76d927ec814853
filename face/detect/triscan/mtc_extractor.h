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
    template <typename... Source>
    void Init(Source... source);
    void DestroyPtr();
};
