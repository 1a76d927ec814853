#pragma once

#include "didu/testkit/checker/flash_layout.h"

#include <map>

// Reads the flash file, with some sectors replaced.
class FlashImage
{
public:
    explicit FlashImage(const std::string &path); // throws std::runtime_error
    ~FlashImage();
    FlashImage(const FlashImage &) = delete;
    FlashImage &operator=(const FlashImage &) = delete;

    uint64_t Length() const { return m_length; }
    // Zeros beyond the end.
    Bytes Read(uint64_t sector, size_t length) const;
    void Replace(uint64_t sector, const Bytes &data);

private:
    int m_file = -1;
    uint64_t m_length = 0;
    std::map<uint64_t, Bytes> m_replaced; // by sector, one each
};
