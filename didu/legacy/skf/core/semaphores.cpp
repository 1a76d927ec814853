#include "didu/legacy/skf/core/semaphores.h"

#include <cerrno>
#include <sys/sem.h>

namespace
{

bool Change(int semaphore, short by)
{
    if (semaphore < 0)
        return false;
    sembuf operation = {0, by, SEM_UNDO};
    int result;
    while ((result = semop(semaphore, &operation, 1)) != 0 && errno == EINTR) {
    }
    return result == 0;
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
    const int created = semget(key, 1, IPC_CREAT | IPC_EXCL | 0666);
    if (created < 0)
        return semget(key, 1, IPC_CREAT | 0666);
    semctl(created, 0, SETVAL, 1);
    return created;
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
