#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <map>
#include <mutex>
#include <string>
#include <vector>

// What can go wrong with commands. A command is named by its INS and P1: 0x0723 is a newer key's
// writing of a piece of a file, 0xA402 an older key's selection of a file. Transfers that are no
// APDUs have names of their own: 0xFF08 and 0xFF07 read and write sectors of an older key, 0xFD01
// and 0xFD02 parts of files of a newer one.
struct KeyFault
{
    enum Kind
    {
        Delay,      // the key works on it for so many milliseconds
        LoseAnswer, // the key does it, but its answer never arrives
        Status,     // the key refuses with this status word instead of doing it
        Unplug,     // the key does it and is pulled out before it can answer
        Reboot,     // the key restarts instead of doing it, and forgets what isn't stored
    };
    static constexpr int kAnyCommand = -1;

    Kind kind = Status;
    int command = kAnyCommand;
    int value = 0; // milliseconds or status word
    int after = 0; // so many of these commands pass first
    int every = 1; // then each such one is hit, the first included
    int times = 1; // until so many were hit; 0: for ever
};

// Counts the commands of one key, and decides which of them meet a fault. May be used by any
// thread.
class FaultPlan
{
public:
    struct Verdict
    {
        std::chrono::milliseconds delay{0};
        uint16_t status = 0; // 0: none forced
        bool loseAnswer = false;
        bool unplug = false;
        bool reboot = false;
    };

    void Add(const KeyFault &fault);
    void Clear();

    Verdict Meet(int command);
    // Any command when it is KeyFault::kAnyCommand.
    long Count(int command) const;
    std::map<int, long> Counts() const;
    void ResetCounts();

private:
    struct Planned
    {
        KeyFault fault;
        int seen = 0;
        int hit = 0;
    };
    mutable std::mutex m_mutex;
    std::vector<Planned> m_faults;
    std::map<int, long> m_counts;
};

// The key's power while it writes its flash memory, which it does page by page.
class PowerSupply
{
public:
    // The power goes when so many more pages were written; a negative number takes it back.
    void CutAfter(long pages);
    // Called before each page. False: the page isn't written any more, nor is any other.
    bool TakePage();
    void OnCut(std::function<void()> function) { m_onCut = std::move(function); }
    void Restore();
    long PagesWritten() const;

private:
    mutable std::mutex m_mutex;
    std::function<void()> m_onCut;
    long m_left = -1;
    long m_written = 0;
    bool m_cut = false;
};
