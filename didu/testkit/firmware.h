#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

using Bytes = std::vector<uint8_t>;

// Thrown by a key's firmware where it refuses a command; some refusals carry data, such as the
// tries that are left.
struct Refusal
{
    uint16_t status;
    Bytes data = {};
};

constexpr uint16_t kDone = 0x9000;

inline void Append(Bytes &to, const void *data, size_t length)
{
    const auto *bytes = static_cast<const uint8_t *>(data);
    to.insert(to.end(), bytes, bytes + length);
}

inline void Append(Bytes &to, const Bytes &data)
{
    to.insert(to.end(), data.begin(), data.end());
}

inline void Append(Bytes &to, const std::string &text)
{
    to.insert(to.end(), text.begin(), text.end());
}

inline void AppendStatus(Bytes &to, uint16_t status)
{
    to.push_back(static_cast<uint8_t>(status >> 8));
    to.push_back(static_cast<uint8_t>(status));
}
