#include "common/file_descriptor.h"
#include "didu/legacy/hafs/export.h"
#include "didu/legacy/hafs/key_lock.h"
#include "didu/shared/shared_file.h"

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <cstddef>
#include <cstdio>
#include <ctime>
#include <fcntl.h>
#include <semaphore.h>
#include <sys/file.h>
#include <sys/random.h>
#include <sys/stat.h>
#include <unistd.h>

namespace
{

constexpr uint32_t kMagic = 0x31464853; // of this layout
// Whoever holds the semaphore alone is an older program. It may format a large key, or be dead.
constexpr time_t kPatienceInSeconds = 600, kPatienceWithTheDeadInSeconds = 10;

uint64_t StartOf(int32_t process)
{
    char path[64], text[1024];
    snprintf(path, sizeof path, "/proc/%d/stat", process);
    const FileDescriptor file(open(path, O_RDONLY | O_CLOEXEC));
    const ssize_t length = read(file, text, sizeof text - 1);
    if (length <= 0) // also when there is no such process
        return 0;
    text[length] = 0;
    // The name may hold blanks and brackets; the fields begin behind it.
    const std::string all(text);
    uint64_t start = 0;
    const size_t name = all.rfind(')');
    if (name != std::string::npos)
        sscanf(text + name + 1,
               " %*c %*d %*d %*d %*d %*d %*u %*u %*u %*u %*u %*u %*u %*d %*d %*d %*d %*d %*d %lu",
               &start);
    return start;
}

bool WaitFor(sem_t *semaphore, time_t seconds)
{
    timespec end{};
    clock_gettime(CLOCK_REALTIME, &end);
    end.tv_sec += seconds;
    int result;
    while ((result = sem_timedwait(semaphore, &end)) != 0 && errno == EINTR) {
    }
    return result == 0;
}

sem_t *OpenSemaphore(const std::string &name)
{
    for (int i = 0; i < 5; ++i) {
        sem_t *semaphore = sem_open(name.c_str(), 0);
        if (semaphore != SEM_FAILED || errno != ENOENT)
            return semaphore;
        semaphore = sem_open(name.c_str(), O_CREAT | O_EXCL, 0666, 1);
        if (semaphore != SEM_FAILED) {
            chmod(("/dev/shm/sem." + name).c_str(), 0666); // for all users, whatever our mask says
            return semaphore;
        }
    }
    return SEM_FAILED;
}

// Somebody may have removed the file while we waited for it; then the others use another one.
bool IsStillThere(int file)
{
    struct stat status;
    return fstat(file, &status) == 0 && status.st_nlink > 0;
}

int LockFile(const std::string &name, KeyLock::Patience patience)
{
    const int operation = LOCK_EX | (patience == KeyLock::Patience::GivesUp ? LOCK_NB : 0);
    while (true) {
        FileDescriptor file(OpenSharedFile(name, [](int made) {
            return posix_fallocate(made, 0, sizeof(KeyFacts)) == 0; // else elsewhere
        }));
        if (!file.IsOpen())
            return -1;
        int result;
        while ((result = flock(file, operation)) != 0 && errno == EINTR) {
        }
        if (result == 0 && IsStillThere(file))
            return file.Release();
        if (result != 0)
            return -1;
    }
}

} // namespace

struct KeyLock::System
{
    ~System()
    {
        if (semaphore != SEM_FAILED)
            sem_close(semaphore);
        close(file);
    }
    // For the next one, should this process die.
    void Note(KeyFacts::Semaphore state) const
    {
        if (pwrite(file, &state, sizeof state, offsetof(KeyFacts, semaphore)) < 0)
            return; // he will wait a little longer
    }
    void TakeSemaphore(const std::string &name, KeyFacts::Semaphore left, Patience patience);
    void WaitForOlderPrograms(KeyFacts::Semaphore left, Patience patience);

    int file = -1;
    sem_t *semaphore = SEM_FAILED;
};

void KeyLock::System::TakeSemaphore(const std::string &name, KeyFacts::Semaphore left,
                                    Patience patience)
{
    semaphore = OpenSemaphore(name);
    Require(semaphore != SEM_FAILED, HAFS_DEV_NOT_READY);
    // We have the lock, so whoever left a note behind is dead.
    if (left == KeyFacts::Held) {
        sem_trywait(semaphore); // in case it was given back already
        sem_post(semaphore);
    }
    Note(KeyFacts::Trying);
    if (sem_trywait(semaphore) != 0)
        WaitForOlderPrograms(left, patience);
    Note(KeyFacts::Held);
}

void KeyLock::System::WaitForOlderPrograms(KeyFacts::Semaphore left, Patience patience)
{
    const bool hasDied = left == KeyFacts::Trying;
    Note(hasDied ? left : KeyFacts::Waiting);
    const time_t seconds = hasDied ? kPatienceWithTheDeadInSeconds : kPatienceInSeconds;
    if (WaitFor(semaphore, patience == Patience::GivesUp ? 0 : seconds))
        return;
    // Nobody else gives it back then.
    const bool isForsaken = hasDied || left == KeyFacts::Waiting;
    if (isForsaken && patience == Patience::Waits)
        return;
    Note(isForsaken ? left : KeyFacts::None);
    Fail(HAFS_DEV_NOT_READY);
}

bool IsAlive(const KeyFacts::User &user)
{
    if (kill(user.process, 0) != 0 && errno == ESRCH)
        return false;
    const uint64_t start = StartOf(user.process);
    return start == 0 || start == user.start;
}

KeyFacts::User ThisUser()
{
    return {getpid(), 0, StartOf(getpid())};
}

uint64_t FirstGeneration()
{
    uint64_t random = 0;
    if (getrandom(&random, sizeof random, 0) != sizeof random)
        random = static_cast<uint64_t>(time(nullptr)) << 32;
    return random;
}

std::string SharedNameOf(const std::string &serial)
{
    std::string name = "SDFAFS_MEM_MAPING_MUTEX_F9921C8FB68A_" + serial;
    std::replace(name.begin(), name.end(), '/', '_');
    return name;
}

KeyLock::KeyLock(const std::string &serial, Patience patience)
    : m_name(SharedNameOf(serial)), m_system(std::make_unique<System>())
{
    m_system->file = LockFile(m_name, patience);
    Require(m_system->file >= 0, HAFS_DEV_NOT_READY);
    Load();
    m_system->TakeSemaphore(m_name, facts.semaphore, patience);
    facts.semaphore = KeyFacts::Held;
}

KeyLock::~KeyLock()
{
    sem_post(m_system->semaphore);
    m_system->Note(KeyFacts::None); // who dies right before this only has the next one look again
}

void KeyLock::Load()
{
    const ssize_t length = pread(m_system->file, &facts, sizeof facts, 0);
    if (length == sizeof facts && facts.magic == kMagic)
        return;
    facts = {};
    facts.magic = kMagic;
    facts.generation = FirstGeneration();
    Store();
}

void KeyLock::Store()
{
    Require(pwrite(m_system->file, &facts, sizeof facts, 0) == sizeof facts, HAFS_DEV_NOT_READY);
}

void KeyLock::SEMMutexDestroy()
{
    sem_unlink(m_name.c_str());
}
