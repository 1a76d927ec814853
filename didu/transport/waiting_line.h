#pragma once

#include <cstdint>

// Who waits for a key, as all programs know it together, so that everybody has his turn. Lies in
// shared memory, where zeros are an empty line, and is used under the key's lock. Times are
// microseconds of Clock.
class WaitingLine
{
public:
    struct Place
    {
        int64_t since; // tells those who wait apart
        int64_t order; // also a time: the earliest goes first
    };
    // For one who looks again soon. Who doesn't, because he was killed, is passed over.
    void Wait(const Place &place, int64_t now);
    void Leave(const Place &place);
    bool IsFirst(const Place &place, int64_t now) const;

private:
    struct Entry
    {
        Place place;
        int64_t lastLook;

        bool IsTaken(int64_t now) const;
    };
    Entry m_entries[16]; // who finds none free waits all the same, but nobody lets him go first
};
