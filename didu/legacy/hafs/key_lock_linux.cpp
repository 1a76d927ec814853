#include "common/file_descriptor.h"
#include "didu/legacy/hafs/export.h"
#include "didu/legacy/hafs/key_lock.h"
#include "didu/shared/shared_file.h"
#include "didu/shared/unlock_at_end_linux.h"

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <cstddef>
#include <cstdio>
#include <ctime>
#include <fcntl.h>
#include <optional>
#include <semaphore.h>
#include <sys/stat.h>
#include <unistd.h>

namespace
{

// Whoever holds the semaphore alone is an older program. It may format a large key, or be dead.
constexpr time_t kPatienceInSeconds = 600, kPatienceWithTheDeadInSeconds = 10;

constexpr off_t kReserved = sizeof(KeyFacts) + sizeof(SharedFate); // the root's
constexpr off_t kFirstNotes = 4096; // so that a full folder shows at once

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
            return posix_fallocate(made, 0, kReserved) == 0; // else elsewhere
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
    explicit System(int lockedFile) : file(lockedFile) {}
    ~System()
    {
        if (semaphore != SEM_FAILED)
            sem_close(semaphore);
    }
    // For the next one, should this process die.
    void Note(KeyFacts::Semaphore state) const
    {
        if (pwrite(file, &state, sizeof state, offsetof(KeyFacts, semaphore)) < 0)
            return; // he will wait a little longer
    }
    // False when it was taken from an older program that must be dead.
    bool TakeSemaphore(const std::string &name, KeyFacts::Semaphore left, Patience patience);
    bool WaitForOlderPrograms(KeyFacts::Semaphore left, Patience patience);
    int Descriptor(File which) const { return which == File::Facts ? file : notes ? *notes : -1; }

    const FileDescriptor file;
    const UnlockAtEnd unlock{file};
    std::optional<FileDescriptor> notes;
    sem_t *semaphore = SEM_FAILED;
};

bool KeyLock::System::TakeSemaphore(const std::string &name, KeyFacts::Semaphore left,
                                    Patience patience)
{
    semaphore = OpenSemaphore(name);
    Require(semaphore != SEM_FAILED, HAFS_DEV_NOT_READY);
    // We have the lock, so whoever left a note behind is dead.
    if (left == KeyFacts::Held) {
        sem_post(semaphore);
        left = KeyFacts::None;
    }
    Note(KeyFacts::Trying);
    const bool isGiven = sem_trywait(semaphore) == 0 || WaitForOlderPrograms(left, patience);
    while (sem_trywait(semaphore) == 0) { // it was given back twice: for the dead, too
    }
    Note(KeyFacts::Held);
    return isGiven;
}

bool KeyLock::System::WaitForOlderPrograms(KeyFacts::Semaphore left, Patience patience)
{
    const bool hasDied = left == KeyFacts::Trying;
    Note(hasDied ? left : KeyFacts::Waiting);
    const time_t seconds = hasDied ? kPatienceWithTheDeadInSeconds : kPatienceInSeconds;
    if (WaitFor(semaphore, patience == Patience::GivesUp ? 0 : seconds))
        return true;
    // Nobody else gives it back then.
    if ((hasDied || left == KeyFacts::Waiting) && patience == Patience::Waits)
        return false;
    Note(patience == Patience::Waits ? KeyFacts::Trying : left);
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

std::string SharedNameOf(const std::string &serial)
{
    std::string name = "SDFAFS_MEM_MAPING_MUTEX_F9921C8FB68A_" + serial;
    std::replace(name.begin(), name.end(), '/', '_');
    return name;
}

KeyLock::KeyLock(const std::string &serial, Patience patience)
    : m_name(SharedNameOf(serial)), m_system(std::make_unique<System>(LockFile(m_name, patience)))
{
    Require(m_system->file.IsOpen(), HAFS_DEV_NOT_READY);
    Load();
    const bool isGiven = m_system->TakeSemaphore(m_name, facts.semaphore, patience);
    facts.semaphore = KeyFacts::Held;
    if (!isGiven) { // the dead may have changed the shared table, and not the key
        facts.isDirty = 1;
        Store();
    }
}

KeyLock::~KeyLock()
{
    sem_post(m_system->semaphore);
    m_system->Note(KeyFacts::None); // who dies right before this only has the next one look again
}

void KeyLock::OpenNotes(const std::string &name)
{
    m_system->notes.emplace(OpenSharedFile(name, [](int made) {
        return posix_fallocate(made, 0, kFirstNotes) == 0; // else elsewhere
    }));
    Require(m_system->notes->IsOpen(), HAFS_DEV_NOT_READY);
}

bool KeyLock::HasNotes() const
{
    return m_system->notes.has_value();
}

bool KeyLock::Read(File file, size_t offset, void *data, size_t length) const
{
    return pread(m_system->Descriptor(file), data, length, static_cast<off_t>(offset)) ==
           static_cast<ssize_t>(length);
}

bool KeyLock::Write(File file, size_t offset, const void *data, size_t length)
{
    return pwrite(m_system->Descriptor(file), data, length, static_cast<off_t>(offset)) ==
           static_cast<ssize_t>(length);
}

void KeyLock::SEMMutexDestroy()
{
    sem_unlink(m_name.c_str());
}
