#include "didu/testkit/older/flash.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <stdexcept>
#include <unistd.h>

Flash::Flash(const std::string &path, uint32_t sectors, uint32_t sectorsInPage, PowerSupply &power)
    : m_sectors(sectors), m_sectorsInPage(sectorsInPage), m_power(power)
{
    if (path.empty())
        m_file = open("/tmp", O_TMPFILE | O_RDWR | O_CLOEXEC, 0600);
    else
        m_file = open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600);
    if (m_file < 0 || ftruncate(m_file, static_cast<off_t>(uint64_t(sectors) * kSector)) != 0)
        throw std::runtime_error("no flash memory in " + path + ": " + strerror(errno));
}

Flash::~Flash()
{
    close(m_file);
}

bool Flash::IsInside(uint64_t sector, size_t length) const
{
    return length % kSector == 0 && sector + length / kSector <= m_sectors;
}

bool Flash::Read(uint64_t sector, uint8_t *data, size_t length) const
{
    return IsInside(sector, length) &&
           pread(m_file, data, length, static_cast<off_t>(sector * kSector)) ==
               static_cast<ssize_t>(length);
}

bool Flash::Write(uint64_t sector, const uint8_t *data, size_t length)
{
    if (!IsInside(sector, length))
        return false;
    const size_t page = m_sectorsInPage * kSector;
    const uint64_t start = sector * kSector;
    size_t powered = 0; // bytes, before the power goes
    while (powered < length && m_power.TakePage())
        powered += std::min<size_t>(page - (start + powered) % page, length - powered);
    return Store(start, data, powered) && powered == length;
}

// Zeros take no room on the disk.
bool Flash::Store(uint64_t at, const uint8_t *data, size_t length)
{
    const auto offset = static_cast<off_t>(at);
    if (std::all_of(data, data + length, [](uint8_t byte) { return byte == 0; }) &&
        fallocate(m_file, FALLOC_FL_PUNCH_HOLE | FALLOC_FL_KEEP_SIZE, offset,
                  static_cast<off_t>(length)) == 0)
        return true;
    return pwrite(m_file, data, length, offset) == static_cast<ssize_t>(length);
}
