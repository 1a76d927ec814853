#pragma once

#include "didu/testkit/faults.h"

#include <string>

// The flash memory behind the hidden area of an older key: a sparse file of 512-byte sectors,
// written page by page. It can be read with the file-system checker, also while the key is in use.
class Flash
{
public:
    static constexpr size_t kSector = 512;

    // Opens the file or makes it; with an empty path it is a file without name, gone with the key.
    Flash(const std::string &path, uint32_t sectors, uint32_t sectorsInPage, PowerSupply &power);
    ~Flash();
    Flash(const Flash &) = delete;
    Flash &operator=(const Flash &) = delete;

    uint32_t Sectors() const { return m_sectors; }
    uint32_t SectorsInPage() const { return m_sectorsInPage; }

    // False for what lies outside, and once the power has gone. A page is written whole or not at
    // all.
    bool Read(uint64_t sector, uint8_t *data, size_t length) const;
    bool Write(uint64_t sector, const uint8_t *data, size_t length);

private:
    bool IsInside(uint64_t sector, size_t length) const;
    bool Store(uint64_t at, const uint8_t *data, size_t length);

    const uint32_t m_sectors, m_sectorsInPage;
    PowerSupply &m_power;
    int m_file = -1;
};
