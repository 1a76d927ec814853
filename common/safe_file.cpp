#include "common/safe_file.h"

#include <atomic>
#include <cerrno>
#include <climits>
#include <cstdio>
#include <cstdlib>
#include <fcntl.h>
#include <random>
#include <sys/stat.h>
#include <unistd.h>

namespace
{

// A link keeps standing: what it points to is written.
std::string ResolveLink(const std::string &path)
{
    struct stat status;
    if (lstat(path.c_str(), &status) != 0 || !S_ISLNK(status.st_mode))
        return path;
    char resolved[PATH_MAX];
    return realpath(path.c_str(), resolved) ? resolved : path;
}

std::string HiddenNameBeside(const std::string &path)
{
    const size_t slash = path.rfind('/');
    const size_t nameStart = slash == std::string::npos ? 0 : slash + 1;
    const size_t dot = path.rfind('.');
    // Longer endings are no file type but part of a name, and could exceed what a name may hold.
    const bool hasSuffix = dot != std::string::npos && dot > nameStart && path.size() - dot <= 16;

    static std::atomic<unsigned> counter{std::random_device()()};
    char unique[48];
    snprintf(unique, sizeof unique, ".v4-%x-%08x", static_cast<unsigned>(getpid()), ++counter);
    return path.substr(0, nameStart) + unique + (hasSuffix ? path.substr(dot) : "");
}

bool RenameToFreeName(const std::string &from, const std::string &to)
{
    if (renameat2(AT_FDCWD, from.c_str(), AT_FDCWD, to.c_str(), RENAME_NOREPLACE) == 0)
        return true;
    if (errno != EINVAL && errno != ENOSYS)
        return false;
    // Some file systems lack the flag. A hard link refuses a taken name just as well.
    if (link(from.c_str(), to.c_str()) == 0)
        return unlink(from.c_str()) == 0;
    if (errno == EEXIST)
        return false;
    // Neither: the name is reserved by creating it, then the content moves in.
    const int reserved = open(to.c_str(), O_CREAT | O_EXCL | O_WRONLY | O_CLOEXEC, 0666);
    if (reserved < 0)
        return false;
    close(reserved);
    if (rename(from.c_str(), to.c_str()) == 0)
        return true;
    unlink(to.c_str());
    return false;
}

} // namespace

bool WriteAll(int descriptor, const void *data, size_t size)
{
    const char *next = static_cast<const char *>(data);
    while (size > 0) {
        const ssize_t written = write(descriptor, next, size);
        if (written < 0 && errno == EINTR)
            continue;
        if (written <= 0)
            return false;
        next += written;
        size -= static_cast<size_t>(written);
    }
    return true;
}

SafeFile::SafeFile(const std::string &path)
    : m_target(ResolveLink(path)), m_temporary(HiddenNameBeside(m_target))
{
}

SafeFile::~SafeFile()
{
    Close();
    if (!m_temporary.empty())
        unlink(m_temporary.c_str());
}

bool SafeFile::Open()
{
    if (m_descriptor < 0)
        m_descriptor =
            open(m_temporary.c_str(), O_CREAT | O_EXCL | O_WRONLY | O_NOFOLLOW | O_CLOEXEC, 0666);
    return m_descriptor >= 0;
}

bool SafeFile::Close()
{
    if (m_descriptor < 0)
        return true;
    const int descriptor = m_descriptor;
    m_descriptor = -1;
    return close(descriptor) == 0;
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
    // Somebody else wrote to the path when no descriptor is open here.
    if (m_descriptor < 0)
        m_descriptor = open(m_temporary.c_str(), O_RDWR | O_NOFOLLOW | O_CLOEXEC);
    if (m_descriptor < 0)
        return false;

    struct stat old;
    if (existing == Existing::Replace && stat(m_target.c_str(), &old) == 0) {
        // A file that may not be written may not be replaced either, though the folder allows it.
        if (access(m_target.c_str(), W_OK) != 0)
            return false;
        // Refused on some file systems and to most users: no reason to fail.
        const bool sameOwner = fchown(m_descriptor, old.st_uid, old.st_gid) == 0;
        fchmod(m_descriptor, old.st_mode & (sameOwner ? 07777 : 0777));
    }

    // Without this a power cut can leave the new name with nothing behind it.
    const bool stored = disk == Disk::DoNotWait || fdatasync(m_descriptor) == 0 ||
                        errno == EINVAL || errno == ENOTSUP;
    const bool closed = Close();
    if (!stored || !closed || !TakeName(existing))
        return false;
    m_temporary.clear();
    return true;
}

bool SafeFile::TakeName(Existing existing)
{
    if (existing == Existing::Keep)
        return RenameToFreeName(m_temporary, m_target);
    return rename(m_temporary.c_str(), m_target.c_str()) == 0;
}

bool ReplaceFile(const std::string &path, const void *data, size_t size)
{
    SafeFile file(path);
    return file.Write(data, size) && file.Commit(SafeFile::Existing::Replace);
}

bool CreateNewFile(const std::string &path, const void *data, size_t size)
{
    SafeFile file(path);
    return file.Write(data, size) && file.Commit(SafeFile::Existing::Keep);
}

bool AppendToFile(const std::string &path, const void *data, size_t size)
{
    const int descriptor = open(path.c_str(), O_WRONLY | O_APPEND | O_CLOEXEC);
    if (descriptor < 0)
        return false;
    struct stat old;
    if (fstat(descriptor, &old) != 0) {
        close(descriptor);
        return false;
    }
    const bool written = WriteAll(descriptor, data, size);
    const bool closed = close(descriptor) == 0; // network file systems report a full disk here
    if (written && closed)
        return true;
    // Nothing is left to try when this fails too.
    [[maybe_unused]] const int ignored = truncate(path.c_str(), old.st_size);
    return false;
}
