#include "didu/transport/waiting_line.h"

#include <algorithm>
#include <iterator>

namespace
{

constexpr int64_t kLongestWithoutLook = 200000; // a busy computer wakes nobody in time

} // namespace

// Any program may write here, and a file may be left from before the computer's last start.
bool WaitingLine::Place::IsTaken(int64_t now) const
{
    return lastLook <= now && now - lastLook < kLongestWithoutLook;
}

void WaitingLine::Wait(const Waiting &one, int64_t now)
{
    Leave(one);
    const auto free = std::find_if(std::begin(m_places), std::end(m_places),
                                   [now](const Place &place) { return !place.IsTaken(now); });
    if (free != std::end(m_places))
        *free = {one, now};
}

void WaitingLine::Leave(const Waiting &one)
{
    for (Place &place : m_places)
        if (place.one.since == one.since)
            place = {};
}

bool WaitingLine::IsFirst(const Waiting &one, int64_t now) const
{
    return std::none_of(std::begin(m_places), std::end(m_places), [&](const Place &place) {
        return place.IsTaken(now) && OrderOf(place.one) < OrderOf(one);
    });
}

std::pair<int64_t, int64_t> WaitingLine::OrderOf(const Waiting &one) const
{
    return {one.isForLong ? std::max(one.since, m_lastLocked) : one.since, one.since};
}
