#include "common/file_descriptor.h"
#include "didu/shared/shared_file.h"
#include "didu/transport/key_block.h"
#include "didu/transport/keylink.h"

#include <algorithm>
#include <cerrno>
#include <ctime>
#include <fcntl.h>
#include <new>
#include <pthread.h>
#include <sys/mman.h>
#include <sys/stat.h>

namespace
{

constexpr uint32_t kMagic = 0x4C4B4431; // of this layout

struct Layout
{
    uint32_t magic;
    // One waits for the key at a time, at the head of the others, who wait for its place.
    pthread_mutex_t headOfQueue;
    pthread_mutex_t key;
    KeyFacts facts;
};

bool MakeMutex(pthread_mutex_t &mutex)
{
    pthread_mutexattr_t attributes;
    pthread_mutexattr_init(&attributes);
    pthread_mutexattr_setpshared(&attributes, PTHREAD_PROCESS_SHARED);
    pthread_mutexattr_setrobust(&attributes, PTHREAD_MUTEX_ROBUST);
    const int result = pthread_mutex_init(&mutex, &attributes);
    pthread_mutexattr_destroy(&attributes);
    return result == 0;
}

void *Map(int file)
{
    void *memory = mmap(nullptr, sizeof(Layout), PROT_READ | PROT_WRITE, MAP_SHARED, file, 0);
    return memory == MAP_FAILED ? nullptr : memory;
}

bool PrepareBlock(int file)
{
    // Its room is taken at once: a write to mapped memory that has none ends the program.
    void *memory = posix_fallocate(file, 0, sizeof(Layout)) == 0 ? Map(file) : nullptr;
    if (!memory)
        return false;
    auto *layout = new (memory) Layout{};
    const bool made = MakeMutex(layout->headOfQueue) && MakeMutex(layout->key);
    layout->magic = kMagic;
    munmap(memory, sizeof(Layout));
    return made;
}

// Waits on the clock of the day, which older systems have alone for this: in short steps, for it
// may be set.
int LockUntil(pthread_mutex_t &mutex, Clock::time_point deadline)
{
    using std::chrono::nanoseconds;
    constexpr long kSecond = 1000000000;
    while (true) {
        const auto rest = std::chrono::duration_cast<nanoseconds>(deadline - Clock::now()).count();
        timespec until{};
        clock_gettime(CLOCK_REALTIME, &until);
        until.tv_nsec += std::clamp<long>(rest, 0, kSecond);
        until.tv_sec += until.tv_nsec / kSecond;
        until.tv_nsec %= kSecond;
        const int result = pthread_mutex_timedlock(&mutex, &until);
        if (result != ETIMEDOUT || rest <= kSecond)
            return result;
    }
}

KeyBlock::Locking LockMutex(pthread_mutex_t &mutex, Clock::time_point deadline)
{
    switch (LockUntil(mutex, deadline)) {
    case 0:
        return KeyBlock::Locking::Done;
    case EOWNERDEAD:
        pthread_mutex_consistent(&mutex);
        return KeyBlock::Locking::OwnerDied;
    case ETIMEDOUT:
        return KeyBlock::Locking::TimedOut;
    default:
        return KeyBlock::Locking::Failed;
    }
}

bool IsTaken(KeyBlock::Locking locking)
{
    return locking == KeyBlock::Locking::Done || locking == KeyBlock::Locking::OwnerDied;
}

} // namespace

struct KeyBlock::Mapping
{
    explicit Mapping(const std::string &name) : file(OpenSharedFile(name, PrepareBlock))
    {
        struct stat status;
        if (file.IsOpen() && fstat(file, &status) == 0 && status.st_size >= off_t{sizeof(Layout)})
            layout = static_cast<Layout *>(Map(file));
    }
    ~Mapping()
    {
        if (layout)
            munmap(layout, sizeof(Layout));
    }
    Mapping(const Mapping &) = delete;
    Mapping &operator=(const Mapping &) = delete;

    bool IsUsable() const { return layout && layout->magic == kMagic; }
    // Somebody deleted the file: programs that come now share another one.
    bool IsAbandoned() const
    {
        struct stat status;
        return fstat(file, &status) != 0 || status.st_nlink == 0;
    }

    const FileDescriptor file;
    Layout *layout = nullptr;
};

KeyBlock::KeyBlock(const std::string &namingKey) : m_name(SharedName(namingKey)) {}

KeyBlock::~KeyBlock() = default;

KeyFacts &KeyBlock::FactsOf(Mapping &mapping)
{
    return mapping.layout->facts;
}

KeyFacts &KeyBlock::Facts()
{
    return FactsOf(*m_locked);
}

std::shared_ptr<KeyBlock::Mapping> KeyBlock::Current()
{
    return Renewed(nullptr);
}

// The block's mapping, made anew when it is the given one still.
std::shared_ptr<KeyBlock::Mapping> KeyBlock::Renewed(const std::shared_ptr<Mapping> &old)
{
    const std::lock_guard<std::mutex> lock(m_mutex);
    if (m_mapping == old) {
        m_mapping = std::make_shared<Mapping>(m_name);
        if (!m_mapping->IsUsable()) {
            debug_log_msg("ARB", "no shared block %s", m_name.c_str());
            m_mapping.reset();
        }
    }
    return m_mapping;
}

KeyBlock::Locking KeyBlock::Lock(Clock::time_point deadline)
{
    std::shared_ptr<Mapping> mapping = Current();
    while (mapping) {
        Layout &layout = *mapping->layout;
        const Locking queued = LockMutex(layout.headOfQueue, deadline);
        if (!IsTaken(queued))
            return queued;
        const Locking locked = LockMutex(layout.key, deadline);
        pthread_mutex_unlock(&layout.headOfQueue);
        if (!IsTaken(locked))
            return locked;
        if (!mapping->IsAbandoned()) {
            m_locked = std::move(mapping);
            return locked;
        }
        pthread_mutex_unlock(&layout.key);
        mapping = Renewed(mapping);
    }
    return Locking::Failed;
}

void KeyBlock::Unlock()
{
    const std::shared_ptr<Mapping> mapping = std::move(m_locked);
    pthread_mutex_unlock(&mapping->layout->key);
}
