#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>

// What all programs of this machine have to know of a key's hidden area together. It outlives each
// of them, but not the machine's restart.
struct KeyFacts
{
    uint32_t magic;
    // Where the holder of the lock is with the semaphore of older programs. Who died has left it
    // behind like that.
    enum Semaphore : uint32_t
    {
        None,
        Trying,  // has it, or nobody, or an older program that has died
        Waiting, // an older program has it
        Held
    } semaphore;
    uint32_t isDirty;     // somebody has begun to change the key, and hasn't finished
    uint32_t sharedTable; // which memory was filled with the cluster table; 0: none yet
    uint64_t generation;  // another one when a directory changed or clusters came free
    // How the journal page begins that was written last, with a digest or a mark: it tells whether
    // somebody changed the key who doesn't know these facts.
    uint8_t journal[32];
    struct User
    {
        int32_t process;   // 0: nobody
        uint32_t hasNotes; // 0: looks for fates in this file only, as earlier programs do
        uint64_t start;    // when the process began; its number may come again
    } users[128];          // who counts himself in the shared table; a process may be there twice
};

// What became of the data that began at a cluster. The root's are freed when the area is formatted,
// and all others with them.
struct ClusterFate
{
    uint64_t freed, cut; // generations; 0: never
};

// Each key has a file of notes for them, with a place for each cluster. The file of the facts has
// some places, too, for programs that know no others: keys of one serial number share those, and in
// a large area several clusters share one.
struct SharedFate
{
    uint64_t cluster; // the last one that took the place
    ClusterFate fate;
};

// Holds a key's hidden area for one thread of one process. Programs with older copies of the
// library wait for it, too. "Global" stands for keys whose serial number isn't known yet; whoever
// needs both takes that one first.
class KeyLock
{
public:
    static const std::string Global;

    enum class Patience
    {
        Waits,
        GivesUp
    };
    // Throws HAFS_DEV_NOT_READY.
    explicit KeyLock(const std::string &serial, Patience patience = Patience::Waits);
    // Who has to do with fates names the chip, too. One that doesn't tell its number has no notes.
    KeyLock(const std::string &serial, const std::string &chip);
    ~KeyLock();
    KeyLock(const KeyLock &) = delete;
    KeyLock &operator=(const KeyLock &) = delete;

    // As they are now. Changes count once they are stored.
    KeyFacts facts{};
    void Store();

    // Who has a file open since an earlier generation must know. That it is freed has to be told
    // first, for the next generation, so that nobody misses it when this program dies.
    bool IsFreedSince(uint64_t generation, uint32_t cluster) const;
    bool IsCutSince(uint64_t generation, uint32_t cluster) const;
    void TellFreed(uint32_t cluster);
    void TellCut(uint32_t cluster);

    // Strikes out users whose processes have ended, and answers how many.
    uint32_t StrikeDeadUsers();
    uint32_t Users() const;
    bool HasThisUser() const;
    void AddThisUser(); // has no effect when there is no room
    void RemoveThisUser();

    // The next one makes a new semaphore. For the last user only.
    void SEMMutexDestroy();

private:
    struct System; // what is held there
    void Load();
    ClusterFate FateOf(uint32_t cluster) const;
    bool Tell(uint32_t cluster, const ClusterFate &fate);

    enum class File
    {
        Facts,
        Notes
    };
    void OpenNotes(const std::string &name);
    bool HasNotes() const;
    bool Read(File file, size_t offset, void *data, size_t length) const;
    bool Write(File file, size_t offset, const void *data, size_t length);

    const std::string m_name;
    const std::unique_ptr<System> m_system;
};

// What each system answers for itself.
KeyFacts::User ThisUser();
bool IsAlive(const KeyFacts::User &user);

// How things that belong to a key are called in the system.
std::string SharedNameOf(const std::string &serial);
