#pragma once

#include "didu/legacy/hafs/cluster_table.h"
#include "didu/legacy/hafs/connections.h"

// A key's file system, locked and up to date, for one call of the library. What is changed reaches
// the key by Commit, or not at all. Everything throws Failure.
class Volume
{
public:
    enum class Header
    {
        Read, // again: another program may have formatted the key, or logged out
        Known // from the last time
    };
    explicit Volume(Connection key, Header header = Header::Read)
        : Volume(std::move(key), header, false)
    {
    }

    // For a key that was just connected or whose PIN was verified: it may come from another
    // machine. Replays the journal and reads the cluster table anew.
    static void Mount(const Connection &key) { Volume(key, Header::Read, true); }
    // Ends this process's part in the sharing.
    static void Leave(HAFS_DEV_INFO &key, KeyLock::Patience patience = KeyLock::Patience::Waits);

    const Geometry &Layout() const { return *m_key->FatInfo; }
    const Connection &Key() const { return m_key; }
    uint64_t Generation() const { return m_lock.facts.generation; }
    KeyLock &Lock() { return m_lock; }
    ClusterTable &Table() { return *m_table; }
    Journal &Changes() { return *m_journal; }

    // Clusters of directories stay in memory as long as nobody changes any.
    std::shared_ptr<const Bytes> ReadDirectory(uint32_t cluster);
    void WriteDirectory(uint32_t cluster, Bytes data);

    // See ClusterTable::FAT_UpdateFATTable.
    void Commit(uint32_t anchor, ClusterTable::Anchor place);

private:
    Volume(Connection key, Header header, bool isMounting);
    void ReadHeader();
    void Join();
    void Refresh();

    const Connection m_key;
    KeyLock m_lock;
    std::unique_ptr<SharedTable> m_shared;
    std::unique_ptr<ClusterTable> m_table;
    std::unique_ptr<Journal> m_journal;
    std::map<uint32_t, std::shared_ptr<const Bytes>> m_written; // clusters of directories
};

// Finishes what was interrupted on a key that is connected already. Answers a result code, and is
// for the library's own use.
uint32_t HAFS_PowerLossProtection(int device);
