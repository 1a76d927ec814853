#pragma once

#include "didu/hafs/connections.h"
#include "didu/shared/byte_order.h"
#include "didu/shared/secret_memory.h"

#include <cstddef>
#include <cstdint>

// What a command carries to the key, built up piece by piece. It may hold a PIN.
class Payload
{
public:
    static constexpr size_t kCapacity = 4096;

    ~Payload() { WipeMemory(m_bytes, m_size); }

    Payload &Byte(uint8_t value) { return Bytes(&value, 1); }
    Payload &Number(uint32_t value);
    Payload &Bytes(const void *data, size_t size);

    const uint8_t *Data() const { return m_bytes; }
    size_t Size() const { return m_size; }

private:
    uint8_t m_bytes[kCapacity];
    size_t m_size = 0;
};

// Adds a path as keys want it. Ends the call when it is malformed or too long.
void build_path_payload(const char16_t *path, Payload &payload);

// What the key answered, up to as many bytes as were asked for. It may be private.
template <size_t Asked>
struct Answer
{
    ~Answer() { WipeMemory(bytes, length); }

    uint8_t bytes[Asked];
    size_t length = Asked;

    bool IsWhole() const { return length == Asked; }
};

// Sends a command of hafs_commands.h with the time that it may take.
unsigned long Send(const hafs_device &device, uint16_t code, const Payload &payload,
                   uint8_t *answer = nullptr, size_t *answerLength = nullptr,
                   bool *answerLost = nullptr);

template <size_t Asked>
unsigned long Send(const hafs_device &device, uint16_t code, const Payload &payload,
                   Answer<Asked> &answer, bool *answerLost = nullptr)
{
    return Send(device, code, payload, answer.bytes, &answer.length, answerLost);
}
