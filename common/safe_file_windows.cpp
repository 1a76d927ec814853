#include "common/safe_file.h"
#include "common/windows_text.h"

#include <atomic>
#include <cstdint>
#include <fcntl.h>
#include <io.h>
#include <sys/stat.h>

// The class alone, which is what the key kit needs there. Paths are UTF-8.

namespace
{

constexpr char kDraftPrefix[] = ".v4-";

size_t NameStart(const std::string &path)
{
    const size_t separator = path.find_last_of("/\\:");
    return separator == std::string::npos ? 0 : separator + 1;
}

std::string HiddenNameBeside(const std::string &path)
{
    static std::atomic<uint32_t> counter{static_cast<uint32_t>(GetTickCount64())};
    return path.substr(0, NameStart(path)) + kDraftPrefix + std::to_string(GetCurrentProcessId()) +
           "-" + std::to_string(++counter);
}

} // namespace

bool WriteAll(int descriptor, const void *data, size_t size)
{
    constexpr size_t kLargestWrite = 1 << 30;
    const char *next = static_cast<const char *>(data);
    while (size > 0) {
        const auto length = static_cast<unsigned>(size < kLargestWrite ? size : kLargestWrite);
        const int written = _write(descriptor, next, length);
        if (written <= 0)
            return false;
        next += written;
        size -= static_cast<size_t>(written);
    }
    return true;
}

SafeFile::SafeFile(const std::string &path) : m_target(path), m_temporary(HiddenNameBeside(path)) {}

SafeFile::~SafeFile()
{
    Close();
    if (!m_temporary.empty())
        DeleteFileW(Wide(m_temporary).c_str());
}

bool SafeFile::IsTemporaryPath(const std::string &path)
{
    return path.compare(NameStart(path), sizeof kDraftPrefix - 1, kDraftPrefix) == 0;
}

bool SafeFile::Open()
{
    if (m_descriptor < 0)
        m_descriptor =
            _wopen(Wide(m_temporary).c_str(),
                   _O_CREAT | _O_EXCL | _O_WRONLY | _O_BINARY | _O_NOINHERIT, _S_IREAD | _S_IWRITE);
    return m_descriptor >= 0;
}

bool SafeFile::Close()
{
    if (m_descriptor < 0)
        return true;
    const int descriptor = m_descriptor;
    m_descriptor = -1;
    return _close(descriptor) == 0;
}

bool SafeFile::Write(const void *data, size_t size)
{
    if (m_failed || !Open() || !WriteAll(m_descriptor, data, size))
        m_failed = true;
    return !m_failed;
}

bool SafeFile::Commit(Existing existing, Disk disk)
{
    if (m_failed || m_temporary.empty())
        return false;
    const bool stored = disk == Disk::DoNotWait || m_descriptor < 0 || _commit(m_descriptor) == 0;
    if (!Close() || !stored || !TakeName(existing))
        return false;
    m_temporary.clear();
    return true;
}

bool SafeFile::TakeName(Existing existing)
{
    const DWORD flags = existing == Existing::Replace ? MOVEFILE_REPLACE_EXISTING : 0;
    return MoveFileExW(Wide(m_temporary).c_str(), Wide(m_target).c_str(), flags) != 0;
}
