#include "common/file_descriptor.h"
#include "didu/shared/without_signals.h"
#include "didu/transport/keylink.h"
#include "didu/transport/pal.h"

#include <cerrno>
#include <cstring>
#include <ctime>
#include <dirent.h>
#include <fcntl.h>
#include <mutex>
#include <pthread.h>
#include <random>
#include <string>
#include <sys/stat.h>
#include <unistd.h>

long ProcessId()
{
    return getpid();
}

tm LocalTime(time_t time)
{
    tm local{};
    localtime_r(&time, &local);
    return local;
}

uint64_t ProcessToken()
{
    static std::mutex mutex;
    static pid_t process = 0;
    static uint64_t token = 0;
    const std::lock_guard<std::mutex> lock(mutex);
    if (process != getpid()) {
        std::random_device random;
        token = static_cast<uint64_t>(random()) << 32 | random() | 1;
        process = getpid();
    }
    return token;
}

std::unique_ptr<std::thread> StartThread(std::function<void()> run)
{
    const WithoutSignals quiet; // inherited by the thread
    return std::make_unique<std::thread>(std::move(run));
}

FILE *OpenLogFile(const char *path)
{
    // Not blocking: a pipe of that name would else hold us up until somebody reads it.
    FileDescriptor file(
        open(path, O_WRONLY | O_CREAT | O_APPEND | O_NOFOLLOW | O_CLOEXEC | O_NONBLOCK, 0600));
    struct stat status;
    const bool isOurs = file.IsOpen() && fstat(file, &status) == 0 && S_ISREG(status.st_mode) &&
                        fchmod(file, 0600) == 0;
    FILE *stream = isOurs ? fdopen(file, "a") : nullptr;
    if (stream)
        file.Release();
    return stream;
}

static_assert(sizeof(pthread_mutex_t) <= sizeof(pal_mutex), "pal_mutex is too small");

void pal_mutex_lock(pal_mutex *mutex)
{
    if (mutex)
        pthread_mutex_lock(reinterpret_cast<pthread_mutex_t *>(mutex));
}

void pal_mutex_unlock(pal_mutex *mutex)
{
    if (mutex)
        pthread_mutex_unlock(reinterpret_cast<pthread_mutex_t *>(mutex));
}

void pal_sleep_ms(uint32_t milliseconds)
{
    timespec rest{static_cast<time_t>(milliseconds / 1000),
                  static_cast<long>(milliseconds % 1000 * 1000000)};
    while (nanosleep(&rest, &rest) != 0 && errno == EINTR) {
    }
}

struct pal_dir
{
    DIR *directory;
    std::string path;
};

pal_dir *pal_opendir(const char *path)
{
    DIR *directory = path ? opendir(path) : nullptr;
    return directory ? new pal_dir{directory, path} : nullptr;
}

int pal_readdir(pal_dir *directory, pal_dir_entry *entry)
{
    if (!directory || !entry)
        return -1;
    while (const dirent *next = readdir(directory->directory)) {
        if (strcmp(next->d_name, ".") == 0 || strcmp(next->d_name, "..") == 0)
            continue;
        snprintf(entry->name, sizeof entry->name, "%s", next->d_name);
        // Some file systems don't tell the type, and a link counts as what it leads to.
        entry->is_directory = next->d_type == DT_UNKNOWN || next->d_type == DT_LNK
                                  ? pal_stat_isdir((directory->path + "/" + next->d_name).c_str())
                                  : next->d_type == DT_DIR;
        return 0;
    }
    return -1;
}

void pal_closedir(pal_dir *directory)
{
    if (!directory)
        return;
    closedir(directory->directory);
    delete directory;
}

int pal_mkdir(const char *path)
{
    return path && mkdir(path, 0755) == 0 ? 0 : -1;
}

int pal_stat_isdir(const char *path)
{
    struct stat status;
    return path && stat(path, &status) == 0 && S_ISDIR(status.st_mode);
}

FILE *pal_fopen(const char *path, const char *mode)
{
    return path && mode ? fopen(path, mode) : nullptr;
}
