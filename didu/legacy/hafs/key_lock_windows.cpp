#include "didu/legacy/hafs/export.h"
#include "didu/legacy/hafs/key_lock.h"
#include "didu/shared/shared_windows.h"

#include <algorithm>
#include <cctype>
#include <winioctl.h>

namespace
{

// The system tells which process ended with the mutex in its hands, and then it is free.
WindowsHandle LockMutex(const std::string &name, DWORD patience)
{
    ForEverybody everybody;
    WindowsHandle mutex(CreateMutexA(everybody.Get(), FALSE, name.c_str()));
    if (!mutex.IsOpen())
        Fail(static_cast<uint32_t>(GetLastError()));
    const DWORD result = WaitForSingleObject(mutex.Get(), patience);
    Require(result == WAIT_OBJECT_0 || result == WAIT_ABANDONED, HAFS_DEV_NOT_READY);
    return mutex;
}

std::string UpperCase(std::string text)
{
    std::transform(text.begin(), text.end(), text.begin(),
                   [](unsigned char letter) { return static_cast<char>(toupper(letter)); });
    return text;
}

uint64_t StartOf(HANDLE process)
{
    FILETIME start{}, end, kernel, user;
    GetProcessTimes(process, &start, &end, &kernel, &user);
    return uint64_t(start.dwHighDateTime) << 32 | start.dwLowDateTime;
}

OVERLAPPED At(size_t offset)
{
    OVERLAPPED place{};
    place.Offset = static_cast<DWORD>(offset);
    place.OffsetHigh = static_cast<DWORD>(uint64_t{offset} >> 32);
    return place;
}

} // namespace

struct KeyLock::System
{
    ~System()
    {
        if (mutex.IsOpen())
            ReleaseMutex(mutex.Get());
    }
    HANDLE Handle(File which) const { return (which == File::Facts ? file : notes).Get(); }
    WindowsHandle mutex, file, notes;
};

bool IsAlive(const KeyFacts::User &known)
{
    const WindowsHandle process(OpenProcess(PROCESS_QUERY_LIMITED_INFORMATION | SYNCHRONIZE, FALSE,
                                            static_cast<DWORD>(known.process)));
    if (!process.IsOpen())
        return GetLastError() == ERROR_ACCESS_DENIED;
    return StartOf(process.Get()) == known.start &&
           WaitForSingleObject(process.Get(), 0) == WAIT_TIMEOUT;
}

KeyFacts::User ThisUser()
{
    return {static_cast<int32_t>(GetCurrentProcessId()), 0, StartOf(GetCurrentProcess())};
}

std::string SharedNameOf(const std::string &serial)
{
    std::string name = "SDFAFS_MEM_MAPING_MUTEX_F9921C8FB68A_" + serial;
    for (char &letter : name)
        if (!isalnum(static_cast<unsigned char>(letter)) && letter != ' ' && letter != '-')
            letter = '_'; // it also names a file
    return UpperCase(name);
}

KeyLock::KeyLock(const std::string &serial, Patience patience)
    : m_name(SharedNameOf(serial)), m_system(std::make_unique<System>())
{
    std::string mutex = serial == Global ? "SKF_ENUM_MUTEX_DDE4_414B_9456_2595DB44D2E5"
                                         : "SKF_API_MUTEX_8407_F1909007FCA6_" + serial;
    std::replace(mutex.begin(), mutex.end(), '\\', '_');
    m_system->mutex = LockMutex(UpperCase(mutex), patience == Patience::Waits ? INFINITE : 0);
    m_system->file = OpenSharedData(m_name);
    Require(m_system->file.IsOpen(), HAFS_DEV_NOT_READY);
    Load();
}

KeyLock::~KeyLock() = default;

// Where the disk can't leave gaps out, the file is as long as its last place asks.
void KeyLock::OpenNotes(const std::string &name)
{
    m_system->notes = OpenSharedData(name);
    Require(m_system->notes.IsOpen(), HAFS_DEV_NOT_READY);
    DWORD length = 0;
    DeviceIoControl(m_system->notes.Get(), FSCTL_SET_SPARSE, nullptr, 0, nullptr, 0, &length,
                    nullptr);
}

bool KeyLock::HasNotes() const
{
    return m_system->notes.IsOpen();
}

bool KeyLock::Read(File file, size_t offset, void *data, size_t length) const
{
    OVERLAPPED place = At(offset);
    DWORD done = 0;
    return ReadFile(m_system->Handle(file), data, static_cast<DWORD>(length), &done, &place) &&
           done == length;
}

bool KeyLock::Write(File file, size_t offset, const void *data, size_t length)
{
    OVERLAPPED place = At(offset);
    DWORD done = 0;
    return WriteFile(m_system->Handle(file), data, static_cast<DWORD>(length), &done, &place) &&
           done == length;
}

void KeyLock::SEMMutexDestroy() {} // the mutex goes with the last program that has it open
