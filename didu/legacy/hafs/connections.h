#pragma once

#include "didu/legacy/hafs/layout.h"

#include <map>
#include <memory>
#include <optional>
#include <string>

// A key that this process is connected to. The transport closes when the last call that uses it has
// ended. Everything behind the serial number is only touched while the key is locked.
struct HAFS_DEV_INFO
{
    HAFS_DEV_INFO(std::string name, int device) : szDevName(std::move(name)), hDevice(device) {}
    ~HAFS_DEV_INFO();
    HAFS_DEV_INFO(const HAFS_DEV_INFO &) = delete;
    HAFS_DEV_INFO &operator=(const HAFS_DEV_INFO &) = delete;

    const std::string szDevName;
    const int hDevice;
    std::string szDevSN;
    std::string chip; // its own number: a vendor may give one serial number to several keys

    std::optional<Geometry> FatInfo; // once the PIN was verified
    int32_t countedProcess = 0;      // that is counted in the shared table; a fork of it isn't

    // Directory clusters as they were in that generation.
    std::map<uint32_t, std::shared_ptr<const Bytes>> directories;
    uint64_t generation = 0;
};
using Connection = std::shared_ptr<HAFS_DEV_INFO>;

// The table of connected keys. Each connect of a name has to be undone.
Connection FindConnection(int device); // null when there is none
Connection FindConnection(const std::string &name);
void HAFSAddFATInfo(Connection key);
void HAFSIncreaseConnect(int device);
bool HAFSDecreaseConnect(int device); // true when that was the last one
void HAFSRemoveDevInfo(int device);

std::vector<Connection> AllConnections();

Connection ConnectionOf(int device); // throws HAFS_UNKNOWN_ERROR
