#include "didu/legacy/transport/trace_file.h"

#include "common/safe_file.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

namespace
{

int OpenOwn(const std::string &path, off_t longest)
{
    // Not blocking: a pipe of that name would else hold us up until somebody reads it.
    const int file = open(
        path.c_str(), O_WRONLY | O_CREAT | O_APPEND | O_NOFOLLOW | O_CLOEXEC | O_NONBLOCK, 0600);
    struct stat status;
    if (file < 0)
        return -1;
    if (fstat(file, &status) == 0 && S_ISREG(status.st_mode) && status.st_uid == geteuid() &&
        status.st_nlink == 1 && fchmod(file, 0600) == 0 &&
        (status.st_size <= longest || ftruncate(file, 0) == 0))
        return file;
    close(file);
    return -1;
}

} // namespace

bool TraceFile::Open(const std::string &path, Before before, off_t longest)
{
    m_path.clear();
    m_longest = longest;
    const int file = OpenOwn(path, longest);
    if (file < 0)
        return false;
    const bool isReady = before == Before::Keep || ftruncate(file, 0) == 0;
    close(file);
    if (isReady)
        m_path = path;
    return isReady;
}

void TraceFile::Add(const std::string &line) const
{
    const int file = m_path.empty() ? -1 : OpenOwn(m_path, m_longest);
    if (file < 0)
        return;
    WriteAll(file, line.data(), line.size());
    close(file);
}

std::string HexOf(const unsigned char *data, size_t length)
{
    const char *const digits = "0123456789ABCDEF";
    std::string text;
    for (size_t i = 0; data && i < length; ++i)
        text.append({digits[data[i] >> 4], digits[data[i] & 15]});
    return text;
}

long ThreadId()
{
    return syscall(SYS_gettid);
}
