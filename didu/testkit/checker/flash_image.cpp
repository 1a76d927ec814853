#include "didu/testkit/checker/flash_image.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <stdexcept>
#include <sys/stat.h>
#include <unistd.h>

namespace
{

constexpr size_t kSector = 512;

} // namespace

FlashImage::FlashImage(const std::string &path) : m_file(open(path.c_str(), O_RDONLY | O_CLOEXEC))
{
    struct stat status = {};
    if (m_file < 0 || fstat(m_file, &status) != 0)
        throw std::runtime_error("can't read " + path + ": " + strerror(errno));
    m_length = static_cast<uint64_t>(status.st_size);
}

FlashImage::~FlashImage()
{
    close(m_file);
}

Bytes FlashImage::Read(uint64_t sector, size_t length) const
{
    Bytes data(length);
    if (pread(m_file, data.data(), length, static_cast<off_t>(sector * kSector)) < 0)
        throw std::runtime_error(std::string("can't read the flash file: ") + strerror(errno));
    const auto end = m_replaced.lower_bound(sector + length / kSector);
    for (auto piece = m_replaced.lower_bound(sector); piece != end; ++piece)
        std::copy(piece->second.begin(), piece->second.end(),
                  data.begin() + static_cast<std::ptrdiff_t>((piece->first - sector) * kSector));
    return data;
}

void FlashImage::Replace(uint64_t sector, const Bytes &data)
{
    for (size_t at = 0; at + kSector <= data.size(); at += kSector)
        m_replaced[sector + at / kSector].assign(data.begin() + static_cast<std::ptrdiff_t>(at),
                                                 data.begin() +
                                                     static_cast<std::ptrdiff_t>(at + kSector));
}
