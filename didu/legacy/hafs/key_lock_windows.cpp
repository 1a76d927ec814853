#include "didu/legacy/hafs/export.h"
#include "didu/legacy/hafs/key_lock.h"
#include "didu/shared/shared_windows.h"

#include <algorithm>
#include <cctype>

namespace
{

constexpr uint32_t kMagic = 0x31464857; // of this layout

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

bool Move(HANDLE file, KeyFacts &facts, bool writes)
{
    OVERLAPPED beginning{};
    DWORD done = 0;
    const BOOL result = writes ? WriteFile(file, &facts, sizeof facts, &done, &beginning)
                               : ReadFile(file, &facts, sizeof facts, &done, &beginning);
    return result && done == sizeof facts;
}

} // namespace

struct KeyLock::System
{
    ~System()
    {
        if (mutex.IsOpen())
            ReleaseMutex(mutex.Get());
    }
    WindowsHandle mutex, file;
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

uint64_t FirstGeneration()
{
    FILETIME now;
    GetSystemTimeAsFileTime(&now);
    return uint64_t(now.dwHighDateTime) << 32 | now.dwLowDateTime;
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

void KeyLock::Load()
{
    if (Move(m_system->file.Get(), facts, false) && facts.magic == kMagic)
        return;
    facts = {};
    facts.magic = kMagic;
    facts.generation = FirstGeneration();
}

void KeyLock::Store()
{
    Require(Move(m_system->file.Get(), facts, true), HAFS_DEV_NOT_READY);
}

void KeyLock::SEMMutexDestroy() {} // the mutex goes with the last program that has it open
