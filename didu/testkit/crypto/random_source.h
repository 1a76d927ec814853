#pragma once

#include "didu/testkit/firmware.h"

#include <deque>
#include <mutex>

// Where a key gets its random numbers: challenges, new keys and the secret number of each
// signature. Bytes that are queued come first, so that published examples can be recomputed.
class RandomSource
{
public:
    void Queue(const Bytes &bytes);
    Bytes Take(size_t length);

private:
    std::mutex m_mutex;
    std::deque<uint8_t> m_queued;
};
