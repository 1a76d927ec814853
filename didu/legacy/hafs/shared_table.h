#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

// The cluster table of a key in memory that all programs share, also those with older copies of the
// library: these change it here first and on the key later. Attached while the key is locked.
class SharedTable
{
public:
    // Finds the table, or makes one that has to be filled. Throws HAFS_UNKNOWN_ERROR. On Windows it
    // goes by the name of the key.
    SharedTable(const std::string &serial, const std::string &keyName, size_t length);
    ~SharedTable();
    SharedTable(const SharedTable &) = delete;
    SharedTable &operator=(const SharedTable &) = delete;

    bool IsNew() const { return m_isNew; }
    uint32_t *Entries() const { return m_entries; }

    // Programs that are connected. Where the system counts them itself, Count has no effect.
    uint32_t UseCount() const;
    void Count(int64_t change);
    // This program needs the table no longer. The last one takes it along.
    void Leave();

private:
    const std::string m_name;
    bool m_isNew = false;
    uint32_t *m_entries = nullptr;
#ifndef _WIN32
    int m_segment = -1;
#endif
};
