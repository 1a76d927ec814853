#include "didu/transport/long_lock.h"

#include "didu/transport/pal.h"

#include <algorithm>

namespace
{

using std::chrono::milliseconds;

constexpr milliseconds kLease{5000};
constexpr milliseconds kRenewalInterval{1000};

int64_t In(milliseconds time)
{
    return std::chrono::duration_cast<milliseconds>((Clock::now() + time).time_since_epoch())
        .count();
}

void Extend(KeyFacts &facts, milliseconds lease)
{
    facts.leaseEnd = std::max(facts.leaseEnd.load(), In(lease));
}

} // namespace

bool LongLock::IsHeldElsewhere() const
{
    const KeyFacts &facts = m_block.Facts();
    return facts.holder != 0 && facts.holder != ProcessToken() &&
           facts.leaseEnd > In(milliseconds(0));
}

bool LongLock::Renew(milliseconds lease)
{
    KeyFacts &facts = m_block.Facts();
    const std::lock_guard<std::mutex> lock(m_mutex);
    if (m_references.empty())
        return true;
    if (facts.holder == ProcessToken() || facts.holders == m_turn) {
        // The lease may have been over, but nobody has taken the lock.
        facts.holder = ProcessToken();
        Extend(facts, lease);
        return true;
    }
    const auto isExplicit = [](const Reference &one) { return one.kind == Kind::Explicit; };
    const size_t before = m_references.size();
    m_references.erase(std::remove_if(m_references.begin(), m_references.end(), isExplicit),
                       m_references.end());
    return m_references.size() == before;
}

void LongLock::Take(msc_handle *transport, Kind kind, uint32_t number)
{
    KeyFacts &facts = m_block.Facts();
    {
        const std::lock_guard<std::mutex> lock(m_mutex);
        if (facts.holder != ProcessToken()) {
            facts.leaseEnd = 0;
            facts.holder = ProcessToken();
            m_turn = ++facts.holders;
        }
        Extend(facts, kLease);
        m_references.push_back({transport, kind, number, false});
    }
    if (kind == Kind::Explicit)
        StartRenewing();
}

bool LongLock::HasFiles() const
{
    const std::lock_guard<std::mutex> lock(m_mutex);
    return std::any_of(m_references.begin(), m_references.end(),
                       [](const Reference &one) { return one.kind != Kind::Explicit; });
}

void LongLock::MarkFilesStale()
{
    const std::lock_guard<std::mutex> lock(m_mutex);
    for (Reference &one : m_references)
        one.isStale = one.kind != Kind::Explicit;
}

bool LongLock::IsStale(msc_handle *transport, Kind kind, std::optional<uint32_t> number) const
{
    const std::lock_guard<std::mutex> lock(m_mutex);
    return std::any_of(m_references.begin(), m_references.end(), [&](const Reference &one) {
        return one.isStale && one.transport == transport && one.kind == kind &&
               (!number || one.number == *number);
    });
}

template <typename Predicate>
void LongLock::RemoveIf(Predicate isOver)
{
    {
        const std::lock_guard<std::mutex> lock(m_mutex);
        m_references.erase(std::remove_if(m_references.begin(), m_references.end(), isOver),
                           m_references.end());
    }
    ReleaseUnlessNeeded();
}

void LongLock::DropLiveFiles()
{
    RemoveIf([](const Reference &one) { return one.kind != Kind::Explicit && !one.isStale; });
}

void LongLock::Drop(msc_handle *transport, Kind kind, uint32_t number)
{
    bool isDone = false; // explicit locks are counted
    RemoveIf([&](const Reference &one) {
        return !isDone && one.transport == transport && one.kind == kind && one.number == number &&
               (isDone = true);
    });
}

void LongLock::DropExplicit(msc_handle *transport)
{
    RemoveIf([transport](const Reference &one) {
        return one.transport == transport && one.kind == Kind::Explicit;
    });
}

void LongLock::DropAll(msc_handle *transport)
{
    RemoveIf([transport](const Reference &one) { return one.transport == transport; });
}

void LongLock::ReleaseUnlessNeeded()
{
    bool isNeeded, isExplicit;
    {
        const std::lock_guard<std::mutex> lock(m_mutex);
        isNeeded = !m_references.empty();
        isExplicit = std::any_of(m_references.begin(), m_references.end(),
                                 [](const Reference &one) { return one.kind == Kind::Explicit; });
        if (!isNeeded)
            m_block.Touch([](KeyFacts &facts) {
                uint64_t self = ProcessToken();
                facts.holder.compare_exchange_strong(self, 0);
            });
    }
    if (!isExplicit)
        StopRenewing();
}

void LongLock::ForgetAfterFork()
{
    m_references.clear();
    (void)m_thread.release(); // it stayed with the parent, and can't be joined here
}

void LongLock::StartRenewing()
{
    const std::lock_guard<std::mutex> lock(m_renewal);
    if (m_thread)
        return;
    m_mustStop = false;
    m_thread = StartThread([this] { RenewRegularly(); });
}

void LongLock::StopRenewing()
{
    std::unique_ptr<std::thread> thread;
    {
        const std::lock_guard<std::mutex> lock(m_renewal);
        m_mustStop = true;
        thread = std::move(m_thread);
    }
    m_stop.notify_all();
    if (thread)
        thread->join();
}

void LongLock::RenewRegularly()
{
    std::unique_lock<std::mutex> lock(m_renewal);
    while (!m_stop.wait_for(lock, kRenewalInterval, [this] { return m_mustStop; }))
        m_block.Touch([](KeyFacts &facts) {
            if (facts.holder == ProcessToken())
                Extend(facts, kLease);
        });
}
