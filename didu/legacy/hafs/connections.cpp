#include "didu/legacy/hafs/connections.h"

#include "didu/legacy/hafs/export.h"
#include "didu/legacy/hafs/key_commands.h"

#include <algorithm>
#include <mutex>

namespace
{

struct Entry
{
    Connection key;
    unsigned long ulConnectCount;
};

std::mutex sdfs_dev_info_mutex;
// Guarded by the mutex. Stays when the library goes: other objects may end later.
std::vector<Entry> &g_pHAFsDevInfo = *new std::vector<Entry>;

template <typename Predicate>
Connection Find(Predicate isIt)
{
    const std::lock_guard<std::mutex> lock(sdfs_dev_info_mutex);
    const auto found = std::find_if(g_pHAFsDevInfo.begin(), g_pHAFsDevInfo.end(),
                                    [&](const Entry &entry) { return isIt(*entry.key); });
    return found == g_pHAFsDevInfo.end() ? nullptr : found->key;
}

// Answers the new count; 0 also for an unknown device.
unsigned long Count(int device, int change)
{
    const std::lock_guard<std::mutex> lock(sdfs_dev_info_mutex);
    for (Entry &entry : g_pHAFsDevInfo)
        if (entry.key->hDevice == device)
            return entry.ulConnectCount += static_cast<unsigned long>(change);
    return 0;
}

} // namespace

HAFS_DEV_INFO::~HAFS_DEV_INFO()
{
    COM_DisconnectDev(hDevice);
}

Connection FindConnection(int device)
{
    return Find([&](const HAFS_DEV_INFO &key) { return key.hDevice == device; });
}

Connection FindConnection(const std::string &name)
{
    return Find([&](const HAFS_DEV_INFO &key) { return key.szDevName == name; });
}

void HAFSAddFATInfo(Connection key)
{
    const std::lock_guard<std::mutex> lock(sdfs_dev_info_mutex);
    g_pHAFsDevInfo.push_back({std::move(key), 1});
}

void HAFSIncreaseConnect(int device)
{
    Count(device, 1);
}

bool HAFSDecreaseConnect(int device)
{
    return Count(device, -1) == 0;
}

void HAFSRemoveDevInfo(int device)
{
    Connection last; // closes the transport when the mutex is free
    const std::lock_guard<std::mutex> lock(sdfs_dev_info_mutex);
    const auto found =
        std::find_if(g_pHAFsDevInfo.begin(), g_pHAFsDevInfo.end(),
                     [&](const Entry &entry) { return entry.key->hDevice == device; });
    if (found == g_pHAFsDevInfo.end())
        return;
    last = std::move(found->key);
    g_pHAFsDevInfo.erase(found);
}

std::vector<Connection> AllConnections()
{
    const std::lock_guard<std::mutex> lock(sdfs_dev_info_mutex);
    std::vector<Connection> keys;
    for (const Entry &entry : g_pHAFsDevInfo)
        keys.push_back(entry.key);
    return keys;
}

Connection ConnectionOf(int device)
{
    Connection key = FindConnection(device);
    Require(key != nullptr, HAFS_UNKNOWN_ERROR);
    return key;
}
