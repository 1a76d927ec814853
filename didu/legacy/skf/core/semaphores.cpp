#include "didu/legacy/skf/core/semaphores.h"

#include "didu/legacy/skf/trace/trace.h"

#include <cerrno>
#include <sys/sem.h>
#include <thread>

using namespace std::chrono_literals;

namespace
{

constexpr std::chrono::milliseconds kUntilFinished = 1s;

void LogFailure(const char *text)
{
    SKF_Log_Long(text, static_cast<unsigned long>(errno));
}

bool Change(int semaphore, short by)
{
    if (semaphore < 0)
        return false;
    sembuf operation = {0, by, SEM_UNDO};
    int result;
    while ((result = semop(semaphore, &operation, 1)) != 0 && errno == EINTR) {
    }
    if (result != 0)
        LogFailure(by < 0 ? "semop p error, errno" : "semop v error, errno");
    return result == 0;
}

// Made by somebody who hasn't given it its value yet.
bool IsUnfinished(int semaphore)
{
    semid_ds state{};
    return semctl(semaphore, 0, GETVAL) == 0 && semctl(semaphore, 0, IPC_STAT, &state) == 0 &&
           state.sem_otime == 0;
}

// Who made it may have been killed before that, and then everybody would wait for ever.
void WaitUntilFinished(int semaphore)
{
    for (auto left = kUntilFinished; IsUnfinished(semaphore); left -= 1ms) {
        if (left <= 0ms) {
            semctl(semaphore, 0, SETVAL, 1);
            return;
        }
        std::this_thread::sleep_for(1ms);
    }
}

int CreateOrOpen(key_t key)
{
    const int created = semget(key, 1, IPC_CREAT | IPC_EXCL | 0666);
    if (created >= 0) {
        if (semctl(created, 0, SETVAL, 1) != 0)
            LogFailure("InitMutex initialize semaphore error, errno");
        return created;
    }
    if (errno != EEXIST)
        LogFailure("IN_InitMutex create semaphore(IPC_EXCL) error, errno");
    const int opened = semget(key, 1, IPC_CREAT | 0666);
    if (opened < 0)
        LogFailure("IN_InitMutex open semaphore error, errno");
    else
        WaitUntilFinished(opened);
    return opened;
}

int LibrarySemaphore()
{
    static const int semaphore = SKFInitSem(kLibraryKey);
    return semaphore;
}

std::mutex &ThreadsLock()
{
    static auto &mutex = *new std::mutex; // threads may still call while a program ends
    return mutex;
}

} // namespace

int SKFInitSem(key_t key)
{
    const TraceTogether together;
    SKF_Log_String("+SKFInitSem");
    const int semaphore = CreateOrOpen(key);
    SKF_Log_Long("semid", static_cast<unsigned long>(semaphore));
    SKF_Log_String("-SKFInitSem");
    return semaphore;
}

bool SKFWaitSem(int semaphore)
{
    return Change(semaphore, -1);
}

void SKFReleaseSem(int semaphore)
{
    Change(semaphore, 1);
}

LibraryHold::LibraryHold() : m_threads(ThreadsLock()), m_programs(LibrarySemaphore()) {}
