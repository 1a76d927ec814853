#include "common/windows_text.h"
#include "didu/shared/windows_handle.h"
#include "didu/transport/keylink.h"
#include "didu/transport/pal.h"

#include <cstring>
#include <fcntl.h>
#include <io.h>
#include <random>

long ProcessId()
{
    return static_cast<long>(GetCurrentProcessId());
}

tm LocalTime(time_t time)
{
    tm local{};
    localtime_s(&local, &time);
    return local;
}

uint64_t ProcessToken()
{
    static const uint64_t token = [] {
        std::random_device random;
        return static_cast<uint64_t>(random()) << 32 | random() | 1;
    }();
    return token;
}

std::unique_ptr<std::thread> StartThread(std::function<void()> run)
{
    return std::make_unique<std::thread>(std::move(run));
}

FILE *OpenLogFile(const char *path)
{
    HANDLE file =
        CreateFileW(Wide(path).c_str(), FILE_APPEND_DATA, FILE_SHARE_READ | FILE_SHARE_WRITE,
                    nullptr, OPEN_ALWAYS, FILE_FLAG_OPEN_REPARSE_POINT, nullptr);
    BY_HANDLE_FILE_INFORMATION information;
    if (file == INVALID_HANDLE_VALUE)
        return nullptr;
    const bool isPlain = GetFileType(file) == FILE_TYPE_DISK &&
                         GetFileInformationByHandle(file, &information) &&
                         !(information.dwFileAttributes & FILE_ATTRIBUTE_REPARSE_POINT);
    const int descriptor =
        isPlain ? _open_osfhandle(reinterpret_cast<intptr_t>(file), _O_APPEND | _O_TEXT) : -1;
    if (descriptor >= 0)
        return _fdopen(descriptor, "a"); // owns the handle from here on
    CloseHandle(file);
    return nullptr;
}

static_assert(sizeof(SRWLOCK) <= sizeof(pal_mutex), "pal_mutex is too small");

void pal_mutex_lock(pal_mutex *mutex)
{
    if (mutex)
        AcquireSRWLockExclusive(reinterpret_cast<SRWLOCK *>(mutex));
}

void pal_mutex_unlock(pal_mutex *mutex)
{
    if (mutex)
        ReleaseSRWLockExclusive(reinterpret_cast<SRWLOCK *>(mutex));
}

void pal_sleep_ms(uint32_t milliseconds)
{
    Sleep(milliseconds);
}

struct pal_dir
{
    HANDLE search;
    WIN32_FIND_DATAW next;
    bool hasNext;
};

pal_dir *pal_opendir(const char *path)
{
    if (!path)
        return nullptr;
    WIN32_FIND_DATAW first;
    const HANDLE search = FindFirstFileW(Wide(std::string(path) + "\\*").c_str(), &first);
    return search == INVALID_HANDLE_VALUE ? nullptr : new pal_dir{search, first, true};
}

int pal_readdir(pal_dir *directory, pal_dir_entry *entry)
{
    if (!directory || !entry)
        return -1;
    while (directory->hasNext) {
        const WIN32_FIND_DATAW found = directory->next;
        directory->hasNext = FindNextFileW(directory->search, &directory->next) != 0;
        const std::string name = Narrow(found.cFileName);
        if (name == "." || name == "..")
            continue;
        // Longer ones don't fit: cut, they name nothing, and whoever opens them is told so.
        snprintf(entry->name, sizeof entry->name, "%s", name.c_str());
        entry->is_directory = (found.dwFileAttributes & FILE_ATTRIBUTE_DIRECTORY) != 0;
        return 0;
    }
    return -1;
}

void pal_closedir(pal_dir *directory)
{
    if (!directory)
        return;
    FindClose(directory->search);
    delete directory;
}

int pal_mkdir(const char *path)
{
    return path && CreateDirectoryW(Wide(path).c_str(), nullptr) ? 0 : -1;
}

int pal_stat_isdir(const char *path)
{
    const DWORD attributes =
        path ? GetFileAttributesW(Wide(path).c_str()) : INVALID_FILE_ATTRIBUTES;
    return attributes != INVALID_FILE_ATTRIBUTES && (attributes & FILE_ATTRIBUTE_DIRECTORY) != 0;
}

FILE *pal_fopen(const char *path, const char *mode)
{
    return path && mode ? _wfopen(Wide(path).c_str(), Wide(mode).c_str()) : nullptr;
}
