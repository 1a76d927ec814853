#include "didu/transport/waiting_line.h"

#include <algorithm>
#include <iterator>

namespace
{

constexpr int64_t kLongestWithoutLook = 200000; // a busy computer wakes nobody in time
constexpr int64_t kLongestCourtesy = 20000000;  // then his own patience soon ends

} // namespace

// Any program may write here, and a file may be left from before the computer's last start.
bool WaitingLine::Entry::IsTaken(int64_t now) const
{
    return place.since <= lastLook && lastLook <= now && lastLook > now - kLongestWithoutLook;
}

void WaitingLine::Wait(const Place &place, int64_t now)
{
    Leave(place);
    const auto free = std::find_if(std::begin(m_entries), std::end(m_entries),
                                   [now](const Entry &entry) { return !entry.IsTaken(now); });
    if (free != std::end(m_entries))
        *free = {place, now};
}

void WaitingLine::Leave(const Place &place)
{
    for (Entry &entry : m_entries)
        if (entry.place.since == place.since)
            entry = {};
}

bool WaitingLine::IsFirst(const Place &place, int64_t now) const
{
    return std::none_of(std::begin(m_entries), std::end(m_entries), [&](const Entry &entry) {
        return entry.IsTaken(now) && OrderOf(entry.place) < OrderOf(place);
    });
}

std::pair<int64_t, int64_t> WaitingLine::OrderOf(const Place &place) const
{
    const int64_t since = place.since;
    return {place.isForFile ? std::clamp(m_lastLocked, since, since + kLongestCourtesy) : since,
            since};
}
