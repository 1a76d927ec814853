#pragma once

#include "didu/shared/secret_memory.h"
#include "didu/shared/skf_failure.h"
#include "didu/skf/skf.h"
#include "didu/transport/keylink.h"

#include <string>
#include <string_view>

// A command on its way to a key: its code, and a payload that is built piece by piece. One that
// gets too long is a bad argument.
class Command
{
public:
    // The payload's length needn't be told when it is small.
    explicit Command(uint16_t code, size_t payloadLength = 0);
    ~Command() { WipeMemory(m_small, sizeof m_small); }
    Command(const Command &) = delete;
    Command &operator=(const Command &) = delete;

    Command &Byte(uint32_t value);
    Command &Number(uint32_t value); // 32 bits, little-endian
    Command &Bytes(const void *data, size_t length);
    Command &Name(std::string_view name);     // after its length in one byte
    Command &LongText(std::string_view text); // after its length in four

    uint16_t Code() const { return m_code; }
    const uint8_t *Payload() const { return m_data; }
    size_t Length() const { return m_length; }

private:
    const uint16_t m_code;
    uint8_t m_small[256];
    SecretBuffer m_large;
    uint8_t *m_data = m_small;
    size_t m_capacity = sizeof m_small;
    size_t m_length = 0;
};

// What a handle stands for on its key.
class Target
{
public:
    // These end the call when the handle is stale or of another type.
    static Target Device(HANDLE handle);
    static Target Application(HANDLE handle);
    static Target Container(HANDLE handle);
    static Target Any(HANDLE handle);

    msc_handle *Transport() const { return m_transport; }
    uint32_t Number() const { return m_number; } // a container's, on its key
    const std::string &ApplicationName() const { return m_application; }

    // `length` is the answer's room at first, and what it holds afterwards.
    void Send(const Command &command) const;
    void Send(const Command &command, void *answer, size_t &length) const;
    // For answers of a known length; shorter ones are failures.
    void SendForAll(const Command &command, void *answer, size_t length) const;

    // For those who go on after a failure: both return SAR_ codes.
    uint32_t TrySend(const Command &command, void *answer, size_t &length) const;
    uint32_t Close(uint16_t code) const; // by a command with the number of what is closed

private:
    explicit Target(HANDLE handle);

    msc_handle *m_transport;
    uint32_t m_number;
    std::string m_application; // empty for devices
    std::string m_container;   // empty for applications, too
};

// An answer's first four bytes, or 0 when it has fewer.
uint32_t NumberIn(const uint8_t *answer, size_t length);
