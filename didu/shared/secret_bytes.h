#pragma once

#include "didu/shared/secret_memory.h"

#include <cstring>
#include <new>
#include <vector>

template <typename T>
struct WipingAllocator
{
    using value_type = T;
    WipingAllocator() = default;
    template <typename Other>
    WipingAllocator(const WipingAllocator<Other> &)
    {
    }
    T *allocate(size_t count) { return static_cast<T *>(::operator new(count * sizeof(T))); }
    void deallocate(T *memory, size_t count)
    {
        WipeMemory(memory, count * sizeof(T));
        ::operator delete(memory);
    }
    bool operator==(const WipingAllocator &) const { return true; }
    bool operator!=(const WipingAllocator &) const { return false; }
};

// Whatever goes to a key or comes from it: it may hold PINs, keys and clear text, and leaves no
// trace in memory.
using SecretBytes = std::vector<uint8_t, WipingAllocator<uint8_t>>;

// Bytes that belong to somebody else.
struct ByteView
{
    const uint8_t *data = nullptr;
    size_t size = 0;

    ByteView() = default;
    ByteView(const void *bytes, size_t length)
        : data(static_cast<const uint8_t *>(bytes)), size(length)
    {
    }
    ByteView(const SecretBytes &bytes) : data(bytes.data()), size(bytes.size()) {}
    template <size_t Length>
    ByteView(const uint8_t (&bytes)[Length]) : data(bytes), size(Length)
    {
    }

    const uint8_t *begin() const { return data; }
    const uint8_t *end() const { return data + size; }
    ByteView From(size_t at) const { return {data + at, size - at}; }
    ByteView First(size_t length) const { return {data, length}; }
    ByteView Last(size_t length) const { return {data + size - length, length}; }
    SecretBytes Copy() const { return {begin(), end()}; }
};

inline bool operator==(const ByteView &one, const ByteView &other)
{
    return one.size == other.size && (one.size == 0 || memcmp(one.data, other.data, one.size) == 0);
}

inline void Append(SecretBytes &to, const ByteView &bytes)
{
    to.insert(to.end(), bytes.begin(), bytes.end());
}
