#include "didu/shared/shared_windows.h"
#include "didu/transport/key_block.h"
#include "didu/transport/keylink.h"

#include <algorithm>
#include <new>

namespace
{

KeyBlock::Locking LockMutex(const WindowsHandle &mutex, Clock::time_point deadline)
{
    const auto left =
        std::chrono::duration_cast<std::chrono::milliseconds>(deadline - Clock::now()).count();
    switch (WaitForSingleObject(mutex.Get(), static_cast<DWORD>(std::max<int64_t>(left, 0)))) {
    case WAIT_OBJECT_0:
        return KeyBlock::Locking::Done;
    case WAIT_ABANDONED:
        return KeyBlock::Locking::OwnerDied;
    case WAIT_TIMEOUT:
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
    explicit Mapping(const std::string &name);
    ~Mapping()
    {
        if (facts)
            UnmapViewOfFile(facts);
    }
    Mapping(const Mapping &) = delete;
    Mapping &operator=(const Mapping &) = delete;

    // One waits for the key at a time, at the head of the others, who wait for its place.
    WindowsHandle headOfQueue;
    WindowsHandle key;
    KeyFacts *facts = nullptr;
};

KeyBlock::Mapping::Mapping(const std::string &name)
{
    bool isFirst = false;
    headOfQueue = OpenSharedMutex(name + "-queue", isFirst);
    const Clock::time_point soon = Clock::now() + std::chrono::seconds(5);
    if (!headOfQueue.IsOpen() || !IsTaken(LockMutex(headOfQueue, soon)))
        return;
    // The file outlives its users, and restarts of the computer: the first user begins anew.
    key = OpenSharedMutex(name, isFirst);
    const WindowsHandle file = OpenSharedData(name);
    const WindowsHandle section(
        file.IsOpen()
            ? CreateFileMappingW(file.Get(), nullptr, PAGE_READWRITE, 0, sizeof(KeyFacts), nullptr)
            : nullptr);
    void *memory = section.IsOpen()
                       ? MapViewOfFile(section.Get(), FILE_MAP_ALL_ACCESS, 0, 0, sizeof(KeyFacts))
                       : nullptr;
    if (memory && key.IsOpen())
        facts = isFirst ? new (memory) KeyFacts{} : static_cast<KeyFacts *>(memory);
    ReleaseMutex(headOfQueue.Get());
}

KeyBlock::KeyBlock(const std::string &namingKey) : m_name(SharedName(namingKey)) {}

KeyBlock::~KeyBlock() = default;

KeyFacts &KeyBlock::FactsOf(Mapping &mapping)
{
    return *mapping.facts;
}

KeyFacts &KeyBlock::Facts()
{
    return FactsOf(*m_locked);
}

std::shared_ptr<KeyBlock::Mapping> KeyBlock::Current()
{
    const std::lock_guard<std::mutex> lock(m_mutex);
    if (!m_mapping) {
        m_mapping = std::make_shared<Mapping>(m_name);
        if (!m_mapping->facts) {
            debug_log_msg("ARB", "no shared block %s", m_name.c_str());
            m_mapping.reset();
        }
    }
    return m_mapping;
}

KeyBlock::Locking KeyBlock::Lock(Clock::time_point deadline)
{
    std::shared_ptr<Mapping> mapping = Current();
    if (!mapping)
        return Locking::Failed;
    const Locking queued = LockMutex(mapping->headOfQueue, deadline);
    if (!IsTaken(queued))
        return queued;
    const Locking locked = LockMutex(mapping->key, deadline);
    ReleaseMutex(mapping->headOfQueue.Get());
    if (IsTaken(locked))
        m_locked = std::move(mapping);
    return locked;
}

void KeyBlock::Unlock()
{
    const std::shared_ptr<Mapping> mapping = std::move(m_locked);
    ReleaseMutex(mapping->key.Get());
}
