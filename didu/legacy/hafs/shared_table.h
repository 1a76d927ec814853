#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

// The cluster table of a key in memory that all programs share, also those with older copies of the
// library: these change it here first and on the key later. Attached while the key is locked.
class SharedTable
{
public:
    // Finds the table or makes one, on Windows by the name of the key. `filled` tells which memory
    // has it; when that turns out to be another one, it becomes 0 until this one is filled. Throws
    // HAFS_UNKNOWN_ERROR.
    SharedTable(const std::string &serial, const std::string &keyName, size_t length,
                uint32_t &filled);
    ~SharedTable();
    SharedTable(const SharedTable &) = delete;
    SharedTable &operator=(const SharedTable &) = delete;

    bool IsNew() const { return m_isNew; } // has to be filled
    uint32_t Id() const { return m_id; }   // never 0
    uint32_t *Entries() const { return m_entries; }

    // Programs that are connected. Where the system counts them itself, Count has no effect.
    uint32_t UseCount() const;
    void Count(int64_t change);
    // This program needs the table no longer. The last one takes it along.
    void SDFsDeleteSHM();

private:
    const std::string m_name;
    bool m_isNew = false;
    uint32_t m_id = 1;
    uint32_t *m_entries = nullptr;
};
