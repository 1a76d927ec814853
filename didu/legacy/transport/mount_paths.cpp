#include "didu/legacy/transport/mount_paths.h"

#include "didu/legacy/transport/didu_sc.h"
#include "didu/legacy/transport/open_keys.h"
#include "didu/shared/hafs_codes.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <dirent.h>
#include <map>
#include <memory>
#include <mntent.h>
#include <unistd.h>
#include <vector>

namespace
{

constexpr size_t kLongestPath = 255; // what callers have room for

std::string TargetOf(const std::string &link)
{
    char target[4096];
    const ssize_t length = readlink(link.c_str(), target, sizeof target);
    return length > 0 ? std::string(target, static_cast<size_t>(length)) : "";
}

std::string LastPart(const std::string &path)
{
    return path.substr(path.rfind('/') + 1);
}

// The part of a device's path that names the USB device it belongs to: up to the interface, which
// is called "1-2:1.0". Empty for other devices.
std::string UsbDeviceOf(const std::string &path)
{
    const size_t begin = path.find("/devices/"), usb = path.find("/usb", begin);
    if (usb == std::string::npos)
        return "";
    const size_t colon = path.find(':', usb);
    return colon == std::string::npos ? "" : path.substr(begin, path.rfind('/', colon) - begin);
}

struct BlockDevice
{
    int major, minor;
    std::string name;
    std::string path; // of its folder
};

// Those of one USB device, by their numbers.
std::vector<BlockDevice> BlockDevicesOf(const std::string &usbDevice, const std::string &folder)
{
    std::vector<BlockDevice> devices;
    const std::unique_ptr<DIR, int (*)(DIR *)> list(opendir(folder.c_str()), closedir);
    while (const dirent *entry = list ? readdir(list.get()) : nullptr) {
        const std::string path = TargetOf(folder + "/" + entry->d_name);
        BlockDevice device{0, 0, LastPart(path), path};
        if (sscanf(entry->d_name, "%d:%d", &device.major, &device.minor) == 2 &&
            UsbDeviceOf(path) == usbDevice)
            devices.push_back(device);
    }
    std::sort(devices.begin(), devices.end(), [](const BlockDevice &one, const BlockDevice &other) {
        return std::pair(one.major, one.minor) < std::pair(other.major, other.minor);
    });
    return devices;
}

// Partitions, and disks that have none.
std::vector<std::string> AreasAmong(const std::vector<BlockDevice> &devices)
{
    std::vector<std::string> areas;
    for (const BlockDevice &device : devices) {
        const bool isDivided =
            std::any_of(devices.begin(), devices.end(), [&](const BlockDevice &other) {
                return other.path.compare(0, device.path.size() + 1, device.path + "/") == 0;
            });
        if (!isDivided && device.name.compare(0, 2, "sr") != 0)
            areas.push_back(device.name);
    }
    return areas;
}

// By device, such as "/dev/sdb1"; the first place where each is mounted.
std::map<std::string, std::string> MountPoints(const std::string &table)
{
    std::map<std::string, std::string> points;
    FILE *const file = setmntent(table.c_str(), "r");
    if (!file)
        return points;
    mntent entry;
    char buffer[8192];
    while (getmntent_r(file, &entry, buffer, sizeof buffer))
        if (*entry.mnt_fsname == '/')
            points.emplace(entry.mnt_fsname, entry.mnt_dir);
    endmntent(file);
    return points;
}

bool HasNormalArea(int handle)
{
    unsigned char command[] = {0x80, 0xE2, 0x0D, 0, 0}, answer[32];
    unsigned long length = sizeof answer, status = 0;
    return DIduSCTransmit(handle, command, sizeof command, kScNormal, answer, &length, &status) ==
               HAFS_SUCCESS &&
           status == 0x9000 && length == 16 &&
           std::any_of(answer + 4, answer + 8, [](unsigned char byte) { return byte != 0; });
}

} // namespace

KeyMounts FindKeyMounts(const std::string &node, bool hasNormalArea,
                        const std::string &blockDevices, const std::string &classes,
                        const std::string &mountTable)
{
    std::string device = TargetOf(classes + "/scsi_generic/" + node);
    if (device.empty())
        device = TargetOf(classes + "/block/" + node);
    KeyMounts mounts;
    const std::string usbDevice = UsbDeviceOf(device);
    if (usbDevice.empty())
        return mounts;
    const std::vector<BlockDevice> devices = BlockDevicesOf(usbDevice, blockDevices);
    const std::vector<std::string> areas = AreasAmong(devices);
    const std::map<std::string, std::string> points = MountPoints(mountTable);
    const auto pointOf = [&](const std::string &name) {
        const auto found = points.find("/dev/" + name);
        return found == points.end() || found->second.size() > kLongestPath ? "" : found->second;
    };
    for (const BlockDevice &one : devices)
        if (mounts.cd.empty() && one.name.compare(0, 2, "sr") == 0)
            mounts.cd = pointOf(one.name);
    const size_t secure = hasNormalArea ? 1 : 0;
    if (hasNormalArea && !areas.empty())
        mounts.normal = pointOf(areas[0]);
    if (areas.size() > secure)
        mounts.secure = pointOf(areas[secure]);
    return mounts;
}

unsigned long DIduGetMountPath(int hDevice, char *pszCDPath, char *pszNAPath, char *pszSAPath)
{
    if (!pszCDPath || !pszNAPath || !pszSAPath)
        return HAFS_INVALID_PARAMETER;
    *pszCDPath = *pszNAPath = *pszSAPath = 0;
    const std::string path = GetDevHandleKeyName(hDevice);
    if (path.empty())
        return HAFS_UNKNOWN_ERROR;
    const KeyMounts mounts = FindKeyMounts(LastPart(path), HasNormalArea(hDevice));
    strcpy(pszCDPath, mounts.cd.c_str());
    strcpy(pszNAPath, mounts.normal.c_str());
    strcpy(pszSAPath, mounts.secure.c_str());
    return HAFS_SUCCESS;
}
