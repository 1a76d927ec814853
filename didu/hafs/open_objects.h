#pragma once

#include "didu/hafs/connections.h"
#include "didu/shared/handle_table.h"

#include <cstdint>

// An open file of the hidden area. One thread at a time uses it.
struct hafs_file
{
    DevicePointer device;
    uint32_t firmwareHandle;
    uint32_t offset = 0;
    // The key's own position is in doubt, because the answer to a command that moves it was lost.
    bool isKeyAstray = false;
};

// An open listing of a directory.
struct hafs_find
{
    DevicePointer device;
    uint32_t firmwareId;
};

HandleTable<hafs_file> &OpenFiles();
HandleTable<hafs_find> &OpenFinds();

// Ends the files and listings of a connection: their handles are stale from now on.
void ForgetOpenObjects(const hafs_device &device);
