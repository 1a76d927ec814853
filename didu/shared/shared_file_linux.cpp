#include "didu/shared/shared_file.h"

#include "common/file_descriptor.h"
#include "common/safe_file.h"
#include "didu/shared/unlock_at_end_linux.h"

#include <atomic>
#include <cerrno>
#include <chrono>
#include <fcntl.h>
#include <sys/stat.h>
#include <thread>
#include <unistd.h>

namespace
{

// Both live in memory. Logging out deletes a user's files in the second one.
const char *const kFolders[] = {"/run/lock/", "/dev/shm/"};
constexpr int kLockTries = 250; // 20 ms apart

// What isn't open to all counts for nobody, or a program with more rights would share another file
// than the rest.
bool IsForEverybody(int file)
{
    struct stat status;
    return fstat(file, &status) == 0 && status.st_mode == (S_IFREG | 0666);
}

// Never with O_CREAT: in a folder for everybody the kernel refuses that for files of other users.
int OpenExisting(const std::string &name)
{
    for (const char *folder : kFolders) {
        FileDescriptor file(
            open((folder + name).c_str(), O_RDWR | O_NOFOLLOW | O_CLOEXEC | O_NONBLOCK));
        if (file.IsOpen() && IsForEverybody(file))
            return file.Release();
    }
    return -1;
}

// False also when somebody was faster.
bool Create(const std::string &folder, const std::string &name,
            const std::function<bool(int file)> &prepare)
{
    static std::atomic<unsigned> count{0};
    const std::string draft =
        folder + "." + name + "." + std::to_string(getpid()) + "." + std::to_string(count++);
    unlink(draft.c_str()); // left by a process of the same number that died right here
    const FileDescriptor file(
        open(draft.c_str(), O_RDWR | O_CREAT | O_EXCL | O_NOFOLLOW | O_CLOEXEC, 0600));
    if (!file.IsOpen())
        return false;
    const bool made = prepare(file) && fchmod(file, 0666) == 0 &&
                      link(draft.c_str(), (folder + name).c_str()) == 0;
    unlink(draft.c_str());
    return made;
}

bool Lock(int file)
{
    for (int i = 0; i < kLockTries; ++i) {
        if (flock(file, LOCK_EX | LOCK_NB) == 0)
            return true;
        if (errno != EWOULDBLOCK && errno != EINTR)
            return false;
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
    }
    return false;
}

bool ReadText(int file, std::string &text)
{
    struct stat status;
    if (fstat(file, &status) != 0 || status.st_size > kLongestSharedText)
        return false;
    text.resize(status.st_size);
    return pread(file, text.data(), text.size(), 0) == status.st_size;
}

// A full folder refuses a file at once, instead of its first line.
bool ReserveRoom(int file)
{
    constexpr off_t kFirstLines = 4096;
    return fallocate(file, FALLOC_FL_KEEP_SIZE, 0, kFirstLines) == 0 || errno == EOPNOTSUPP;
}

} // namespace

int OpenSharedFile(const std::string &name, const std::function<bool(int file)> &prepare)
{
    int found = OpenExisting(name);
    for (const char *folder : kFolders) {
        if (found >= 0)
            break;
        Create(folder, name, prepare);
        found = OpenExisting(name);
    }
    return found;
}

bool UpdateSharedText(const std::string &name,
                      const std::function<std::string(const std::string &text)> &addition)
{
    const FileDescriptor file(OpenSharedFile(name, ReserveRoom));
    const UnlockAtEnd unlock(file);
    std::string text;
    if (!file.IsOpen() || !Lock(file) || !ReadText(file, text))
        return false;
    const std::string more = addition(text);
    return more.empty() ||
           (lseek(file, 0, SEEK_END) >= 0 && WriteAll(file, more.data(), more.size()));
}
