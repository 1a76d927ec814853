#pragma once

#include <cstdint>
#include <utility>

// Somebody who waits for a key. Times are microseconds of Clock.
struct Waiting
{
    int64_t since;      // tells those who wait apart
    uint64_t isForLong; // he will take the long lock: not 0
};

// Who waits for a key, as all programs know it together: whoever has waited longest goes first. But
// those whom the long lock has kept away don't wait for the next one to take it, too. Lies in
// shared memory, where zeros are an empty line, and is used under the key's lock.
class WaitingLine
{
public:
    // For one who looks again soon. Who doesn't, because he was killed, is passed over.
    void Wait(const Waiting &one, int64_t now);
    void Leave(const Waiting &one);
    bool IsFirst(const Waiting &one, int64_t now) const;
    void NoteLongLock(int64_t now) { m_lastLocked = now; } // somebody has it now

private:
    struct Place
    {
        Waiting one;
        int64_t lastLook;

        bool IsTaken(int64_t now) const;
    };
    std::pair<int64_t, int64_t> OrderOf(const Waiting &one) const;

    Place m_places[16]; // who finds none waits all the same, but nobody lets him go first
    int64_t m_lastLocked;
};
