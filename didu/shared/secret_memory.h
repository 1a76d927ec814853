#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

// Overwrites what held a PIN, a key or private content; no optimiser leaves it out.
void WipeMemory(void *memory, size_t size);

// Heap memory that is wiped before it goes.
class SecretBuffer
{
public:
    SecretBuffer() = default;
    ~SecretBuffer() { WipeMemory(m_bytes.get(), m_size); }
    SecretBuffer(const SecretBuffer &) = delete;
    SecretBuffer &operator=(const SecretBuffer &) = delete;

    // Room for that many bytes, kept when it is there already; false without memory.
    bool Ensure(size_t size);

    // Nothing was ever written beyond that many bytes, so that a huge buffer needn't be wiped
    // whole.
    void LimitTo(size_t size) { m_size = size < m_size ? size : m_size; }

    uint8_t *Data() const { return m_bytes.get(); }
    size_t Size() const { return m_size; }

private:
    std::unique_ptr<uint8_t[]> m_bytes;
    size_t m_size = 0;
};

// Wipes memory that belongs to somebody else when it goes out of scope.
class WipeAtEnd
{
public:
    WipeAtEnd(void *memory, size_t size) : m_memory(memory), m_size(size) {}
    ~WipeAtEnd() { WipeMemory(m_memory, m_size); }
    WipeAtEnd(const WipeAtEnd &) = delete;
    WipeAtEnd &operator=(const WipeAtEnd &) = delete;

private:
    void *m_memory;
    size_t m_size;
};
