#pragma once

#include <string>

// Where the disks of a key are mounted; empty: nowhere.
struct KeyMounts
{
    std::string cd;
    std::string normal, secure;
};

// The key is the one with the node ("sg3"). blockDevices is the folder with a link for every block
// device of the machine, named by its numbers; classes is that of the classes of devices.
KeyMounts FindKeyMounts(const std::string &node, bool hasNormalArea,
                        const std::string &blockDevices = "/sys/dev/block",
                        const std::string &classes = "/sys/class",
                        const std::string &mountTable = "/proc/self/mounts");
