#include "didu/legacy/transport/trace_file.h"

#include "common/file_descriptor.h"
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
    FileDescriptor file(open(
        path.c_str(), O_WRONLY | O_CREAT | O_APPEND | O_NOFOLLOW | O_CLOEXEC | O_NONBLOCK, 0600));
    struct stat status;
    const bool isOwn = file.IsOpen() && fstat(file, &status) == 0 && S_ISREG(status.st_mode) &&
                       status.st_uid == geteuid() && status.st_nlink == 1 &&
                       fchmod(file, 0600) == 0 &&
                       (status.st_size <= longest || ftruncate(file, 0) == 0);
    return isOwn ? file.Release() : -1;
}

} // namespace

bool TraceFile::Open(const std::string &path, Before before, off_t longest)
{
    m_path.clear();
    m_longest = longest;
    const FileDescriptor file(OpenOwn(path, longest));
    if (!file.IsOpen() || (before == Before::Empty && ftruncate(file, 0) != 0))
        return false;
    m_path = path;
    return true;
}

void TraceFile::Add(const std::string &line) const
{
    const FileDescriptor file(m_path.empty() ? -1 : OpenOwn(m_path, m_longest));
    if (file.IsOpen())
        WriteAll(file, line.data(), line.size());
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
