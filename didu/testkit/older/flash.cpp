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
    uint64_t at = sector * kSector;
    while (length > 0) {
        const size_t piece = std::min<size_t>(page - at % page, length);
        if (!m_power.TakePage() ||
            pwrite(m_file, data, piece, static_cast<off_t>(at)) != static_cast<ssize_t>(piece))
            return false;
        at += piece;
        data += piece;
        length -= piece;
    }
    return true;
}
