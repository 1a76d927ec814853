#pragma once

#include "didu/legacy/hafs/directories.h"

#include <functional>

// An open file. One thread at a time uses it.
struct HAFS_FILE_INFO
{
    Connection key;
    bool isReadOnly = false;
    std::u16string fullName;
    uint32_t dwStartCluster = 0;
    uint32_t dwFileLength = 0; // may run ahead of what the directory says until the file is closed
    uint32_t dwByteOffset = 0;
    bool hasGrown = false;   // by this object
    uint64_t generation = 0; // when the directory was asked last

    uint32_t ReadFile(uint8_t *data, uint32_t length);
    void WriteFile(const uint8_t *data, uint32_t length);
    // Another program may have removed the file or changed its length. Every call looks first.
    void KeepUp();
    void Truncate(uint32_t length);
    void IN_Flush_File_Len(); // if it has grown
    void Delete();            // never another file that has its name by now

private:
    void KeepUp(Volume &volume);
    DirectoryEntry LookAgain(Volume &volume);
    void WriteClusters(Volume &volume, uint64_t oldRoom, const uint8_t *data, uint32_t length);
};

// With the flags of HAFS_OpenFile. Whoever wrote has to store the length in the end.
HAFS_FILE_INFO OpenHiddenFile(const Connection &key, const std::u16string &name,
                              unsigned long flags);
void CreateHiddenDirectory(const Connection &key, const std::u16string &name);
void ListHiddenDirectory(const Connection &key, const std::u16string &name,
                         const std::function<void(const DirectoryEntry &entry)> &take);
// Refuses a directory from which something leads back, so that a copy would never end.
void CheckHiddenTree(const Connection &key, const std::u16string &name);

// Their handles are stale from now on.
void ForgetOpenFiles(const HAFS_DEV_INFO &key);
void ForgetListings(const HAFS_DEV_INFO &key);
