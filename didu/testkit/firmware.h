#pragma once

#include "didu/testkit/bytes.h"

// Thrown by a key's firmware where it refuses a command; some refusals carry data, such as the
// tries that are left.
struct Refusal
{
    uint16_t status;
    Bytes data = {};
};

constexpr uint16_t kDone = 0x9000;

inline void AppendStatus(Bytes &to, uint16_t status)
{
    to.push_back(static_cast<uint8_t>(status >> 8));
    to.push_back(static_cast<uint8_t>(status));
}
