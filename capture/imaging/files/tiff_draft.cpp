#include "capture/imaging/files/tiff_draft.h"

#include "common/safe_file.h"

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <tiffio.h>

namespace
{

// Reads all of it, over short reads and interruptions.
bool ReadAt(int descriptor, void *data, size_t size, uint64_t offset)
{
    char *next = static_cast<char *>(data);
    while (size > 0) {
        const ssize_t count = pread(descriptor, next, size, static_cast<off_t>(offset));
        if (count < 0 && errno == EINTR)
            continue;
        if (count <= 0)
            return false;
        next += count;
        offset += static_cast<uint64_t>(count);
        size -= static_cast<size_t>(count);
    }
    return true;
}

bool WriteAt(int descriptor, const void *data, size_t size, uint64_t offset)
{
    return lseek(descriptor, static_cast<off_t>(offset), SEEK_SET) >= 0 &&
           WriteAll(descriptor, data, size);
}

} // namespace

struct TiffDraftCalls
{
    static TiffDraft &Draft(thandle_t handle) { return *static_cast<TiffDraft *>(handle); }

    static tmsize_t Read(thandle_t handle, void *data, tmsize_t size)
    {
        return Draft(handle).Read(data, size);
    }
    static tmsize_t Write(thandle_t handle, void *data, tmsize_t size)
    {
        return Draft(handle).Write(data, size);
    }
    static toff_t Seek(thandle_t handle, toff_t offset, int whence)
    {
        return Draft(handle).Seek(offset, whence);
    }
    static toff_t Size(thandle_t handle) { return Draft(handle).Size(); }
    static int Close(thandle_t) { return 0; }
    static int Map(thandle_t, void **, toff_t *) { return 0; }
    static void Unmap(thandle_t, void *, toff_t) {}
};

TiffDraft::TiffDraft(const std::string &path) : m_path(path) {}

TiffDraft::~TiffDraft()
{
    Close();
    if (m_descriptor >= 0)
        close(m_descriptor);
}

std::unique_ptr<TiffDraft> TiffDraft::New(const std::string &path)
{
    std::unique_ptr<TiffDraft> draft(new TiffDraft(path));
    return draft->Open("w") ? std::move(draft) : nullptr;
}

std::unique_ptr<TiffDraft> TiffDraft::Extend(const std::string &path)
{
    std::unique_ptr<TiffDraft> draft(new TiffDraft(path));
    draft->m_descriptor = open(path.c_str(), O_RDWR | O_CLOEXEC);
    if (draft->m_descriptor < 0)
        return errno == ENOENT ? New(path) : nullptr;
    struct stat status;
    if (fstat(draft->m_descriptor, &status) != 0 || !S_ISREG(status.st_mode))
        return nullptr;
    draft->m_storedSize = static_cast<uint64_t>(status.st_size);
    const bool isWhole = draft->m_storedSize == 0 || draft->HasLastPage();
    return isWhole && draft->Open("a") ? std::move(draft) : nullptr;
}

// In a damaged file the last page can lead back to an earlier one. Reading ends there, but adding a
// page would go round for ever.
bool TiffDraft::HasLastPage()
{
    if (!Open("r"))
        return false;
    while (TIFFReadDirectory(m_tiff))
        ;
    const bool found = TIFFLastDirectory(m_tiff);
    Close();
    return found;
}

bool TiffDraft::Open(const char *mode)
{
    using Calls = TiffDraftCalls;
    m_position = 0; // where libtiff expects the header
    m_tiff = TIFFClientOpen(m_path.c_str(), mode, this, Calls::Read, Calls::Write, Calls::Seek,
                            Calls::Close, Calls::Size, Calls::Map, Calls::Unmap);
    return m_tiff != nullptr;
}

void TiffDraft::Close()
{
    if (m_tiff)
        TIFFClose(m_tiff);
    m_tiff = nullptr;
}

int64_t TiffDraft::Read(void *data, int64_t size)
{
    if (m_position >= Size() || size <= 0)
        return 0;
    const uint64_t count = std::min<uint64_t>(static_cast<uint64_t>(size), Size() - m_position);
    uint8_t *bytes = static_cast<uint8_t *>(data);
    const uint64_t stored =
        m_position < m_storedSize ? std::min(count, m_storedSize - m_position) : 0;
    if (stored > 0 && !ReadAt(m_descriptor, bytes, stored, m_position))
        return -1;
    for (auto changed = m_changed.lower_bound(m_position);
         changed != m_changed.end() && changed->first < m_position + stored; ++changed)
        bytes[changed->first - m_position] = changed->second;
    if (count > stored)
        memcpy(bytes + stored, m_added.data() + (m_position + stored - m_storedSize),
               count - stored);
    m_position += count;
    return static_cast<int64_t>(count);
}

int64_t TiffDraft::Write(const void *data, int64_t size)
{
    const uint8_t *bytes = static_cast<const uint8_t *>(data);
    const uint8_t *end = bytes + size;
    for (; bytes < end && m_position < m_storedSize; ++bytes)
        m_changed[m_position++] = *bytes;
    if (bytes < end) {
        const size_t offset = m_position - m_storedSize;
        const size_t count = static_cast<size_t>(end - bytes);
        if (offset + count > m_added.size())
            m_added.resize(offset + count);
        memcpy(m_added.data() + offset, bytes, count);
        m_position += count;
    }
    return size;
}

uint64_t TiffDraft::Seek(uint64_t offset, int whence)
{
    if (whence == SEEK_CUR)
        offset += m_position;
    else if (whence == SEEK_END)
        offset += Size();
    return m_position = offset;
}

bool TiffDraft::Commit()
{
    Close();
    if (m_descriptor < 0)
        return ReplaceFile(m_path, m_added.data(), m_added.size());
    const bool stored = Store();
    if (!stored) { // what was added without being chained is only ballast
        [[maybe_unused]] const int ignored =
            ftruncate(m_descriptor, static_cast<off_t>(m_storedSize));
    }
    return stored;
}

bool TiffDraft::Store() const
{
    // Pages of a document that is still in the making needn't wait for the disk one by one.
    const bool wait = !SafeFile::IsTemporaryPath(m_path);
    const auto reachDisk = [&] { return !wait || fdatasync(m_descriptor) == 0; };
    return WriteAt(m_descriptor, m_added.data(), m_added.size(), m_storedSize) && reachDisk() &&
           StoreChanges() && reachDisk();
}

// Neighbouring bytes in one go: half a pointer would lead astray.
bool TiffDraft::StoreChanges() const
{
    for (auto next = m_changed.begin(); next != m_changed.end();) {
        const uint64_t offset = next->first;
        std::vector<uint8_t> bytes;
        for (; next != m_changed.end() && next->first == offset + bytes.size(); ++next)
            bytes.push_back(next->second);
        if (!WriteAt(m_descriptor, bytes.data(), bytes.size(), offset))
            return false;
    }
    return true;
}
