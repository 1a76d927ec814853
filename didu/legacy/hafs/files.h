#pragma once

#include "didu/legacy/hafs/directories.h"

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
    void StoreLength(); // if it has grown

private:
    void KeepUp(Volume &volume);
    DirectoryEntry LookAgain(Volume &volume);
    void WriteClusters(Volume &volume, uint32_t end, const uint8_t *data, uint32_t length);
};

void ForgetOpenFiles(const HAFS_DEV_INFO &key); // their handles are stale from now on
void ForgetListings(const HAFS_DEV_INFO &key);
