#pragma once

#include <mutex>
#include <sys/types.h>

// Locks that all programs of this machine share. They go on with the machine; what a program holds
// is given back when it ends.

constexpr key_t kLibraryKey = 0x210000;    // every call
constexpr key_t kLongLockKey = 0x220000;   // SKF_LockDev; a key's number is added
constexpr key_t kDeviceCallKey = 0x230000; // every call to one key, likewise

int SKFInitSem(key_t key); // -1 when it can't be had: waiting for that one does nothing

// False when it wasn't taken, and mustn't be given back.
bool SKFWaitSem(int semaphore);
void SKFReleaseSem(int semaphore);

// Taken as long as this lives.
class SemaphoreHold
{
public:
    explicit SemaphoreHold(int semaphore) : m_semaphore(SKFWaitSem(semaphore) ? semaphore : -1) {}
    ~SemaphoreHold() { SKFReleaseSem(m_semaphore); }
    SemaphoreHold(const SemaphoreHold &) = delete;
    SemaphoreHold &operator=(const SemaphoreHold &) = delete;

private:
    const int m_semaphore;
};

// The library itself: one call at a time, in all programs.
class LibraryHold
{
public:
    LibraryHold();

private:
    const std::lock_guard<std::mutex> m_threads; // quicker, and there even without semaphores
    const SemaphoreHold m_programs;
};
