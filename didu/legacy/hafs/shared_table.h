#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

// The cluster table of a key in memory that all programs share, also those with older copies of the
// library: these change it here first and on the key later. Attached while the key is locked.
class SharedTable
{
public:
    // Finds the table, or makes one that has to be filled. Throws HAFS_UNKNOWN_ERROR.
    SharedTable(const std::string &serial, size_t length);
    ~SharedTable();
    SharedTable(const SharedTable &) = delete;
    SharedTable &operator=(const SharedTable &) = delete;

    bool IsNew() const { return m_isNew; }
    uint32_t *Entries() const { return m_useCount + 1; }
    uint32_t &UseCount() const { return *m_useCount; } // programs that are connected

    void Remove(); // for the last user; it stays attached here

private:
    const std::string m_keyFile;
    int m_segment = -1;
    bool m_isNew = false;
    uint32_t *m_useCount = nullptr;
};
