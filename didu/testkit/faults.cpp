#include "didu/testkit/faults.h"

#include <algorithm>

void FaultPlan::Add(const KeyFault &fault)
{
    std::lock_guard lock(m_mutex);
    m_faults.push_back({fault});
}

void FaultPlan::Clear()
{
    std::lock_guard lock(m_mutex);
    m_faults.clear();
}

FaultPlan::Verdict FaultPlan::Meet(int command)
{
    Verdict verdict;
    std::lock_guard lock(m_mutex);
    ++m_counts[command];
    for (Planned &planned : m_faults) {
        const KeyFault &fault = planned.fault;
        if (fault.command != KeyFault::kAnyCommand && fault.command != command)
            continue;
        const int position = planned.seen++ - fault.after;
        if (position < 0 || position % std::max(fault.every, 1) != 0)
            continue;
        ++planned.hit;
        switch (fault.kind) {
        case KeyFault::Delay:
            verdict.delay += std::chrono::milliseconds(fault.value);
            break;
        case KeyFault::LoseAnswer:
            verdict.loseAnswer = true;
            break;
        case KeyFault::Status:
            verdict.status = static_cast<uint16_t>(fault.value);
            break;
        case KeyFault::Unplug:
            verdict.unplug = true;
            break;
        case KeyFault::Reboot:
            verdict.reboot = true;
            break;
        }
    }
    m_faults.erase(std::remove_if(m_faults.begin(), m_faults.end(),
                                  [](const Planned &planned) {
                                      return planned.fault.times > 0 &&
                                             planned.hit >= planned.fault.times;
                                  }),
                   m_faults.end());
    return verdict;
}

long FaultPlan::Count(int command) const
{
    std::lock_guard lock(m_mutex);
    long sum = 0;
    for (const auto &[code, count] : m_counts)
        if (command == KeyFault::kAnyCommand || command == code)
            sum += count;
    return sum;
}

std::map<int, long> FaultPlan::Counts() const
{
    std::lock_guard lock(m_mutex);
    return m_counts;
}

void FaultPlan::ResetCounts()
{
    std::lock_guard lock(m_mutex);
    m_counts.clear();
}

void PowerSupply::CutAfter(long pages)
{
    std::lock_guard lock(m_mutex);
    m_left = pages;
}

bool PowerSupply::TakePage()
{
    {
        std::lock_guard lock(m_mutex);
        if (m_cut)
            return false;
        if (m_left != 0) {
            m_left = std::max(m_left - 1, -1L);
            ++m_written;
            return true;
        }
        m_cut = true;
    }
    if (m_onCut)
        m_onCut();
    return false;
}

void PowerSupply::Restore()
{
    std::lock_guard lock(m_mutex);
    m_cut = false;
    m_left = -1;
}

long PowerSupply::PagesWritten() const
{
    std::lock_guard lock(m_mutex);
    return m_written;
}
