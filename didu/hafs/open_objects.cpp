#include "didu/hafs/open_objects.h"

// Neither table is ever destroyed: a program's other threads may still call while it exits.

HandleTable<hafs_file> &OpenFiles()
{
    static auto &files = *new HandleTable<hafs_file>;
    return files;
}

HandleTable<hafs_find> &OpenFinds()
{
    static auto &finds = *new HandleTable<hafs_find>;
    return finds;
}

void ForgetOpenObjects(const hafs_device &device)
{
    const auto belongs = [&](const auto &object) { return object.device.get() == &device; };
    OpenFiles().RemoveIf(belongs);
    OpenFinds().RemoveIf(belongs);
}
