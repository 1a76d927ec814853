#include "common/file_descriptor.h"
#include "didu/legacy/transport/didu_sc.h"
#include "didu/legacy/transport/raw_usb.h"
#include "didu/legacy/transport/scsi.h"
#include "didu/legacy/transport/trace_log.h"
#include "didu/shared/hafs_codes.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <dirent.h>
#include <fcntl.h>
#include <set>

namespace
{

constexpr char kLogName[] = "DIduLog";

// The numbers of the nodes there are.
std::set<int> NodesOf(const NodeKind &kind)
{
    std::set<int> numbers;
    const std::unique_ptr<DIR, int (*)(DIR *)> folder(opendir("/dev"), closedir);
    while (const dirent *entry = folder ? readdir(folder.get()) : nullptr) {
        const std::string path = std::string("/dev/") + entry->d_name;
        int number = -1;
        if (sscanf(path.c_str() + std::min(path.size(), strlen(kind.prefix)), "%d", &number) == 1 &&
            number >= 0 && number < kind.number && path == kind.prefix + std::to_string(number))
            numbers.insert(number);
    }
    return numbers;
}

std::vector<DIDU_INFO> FindKeys(const NodeKind &kind)
{
    std::vector<DIDU_INFO> keys;
    for (const int number : NodesOf(kind)) {
        const std::string path = kind.prefix + std::to_string(number);
        const FileDescriptor node(open(path.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC));
        DIDU_INFO key;
        if (node.IsOpen() && keys.size() < kScMostKeys && IsOlderKey(node, key)) {
            snprintf(key.szDevicePath, sizeof key.szDevicePath, "%s", path.c_str());
            keys.push_back(key);
        }
    }
    return keys;
}

// True when a key was found.
bool MSCListDevs()
{
    std::vector<DIDU_INFO> keys;
    for (const NodeKind &kind : kNodeKinds)
        if ((keys = FindKeys(kind)).size() > 0)
            break;
    MergeDIduInfo(keys, Search::ScsiNodes);
    return !keys.empty();
}

// The device list can be written by everybody: nothing but such a node is opened.
bool IsNodePath(const char *path)
{
    for (const char *prefix : {"/dev/sg", "/dev/sr"}) {
        const size_t length = strlen(prefix);
        if (strncmp(path, prefix, length) == 0 && path[length] != 0 &&
            strspn(path + length, "0123456789") == strlen(path + length))
            return true;
    }
    return false;
}

// By now the node may belong to another device: the key has to answer for itself.
unsigned long ConnectNode(const char *path, DIDU_DEV &device)
{
    FileDescriptor node(IsNodePath(path) ? open(path, O_RDWR | O_NONBLOCK | O_CLOEXEC | O_NOFOLLOW)
                                         : -1);
    DIDU_INFO key;
    if (!node.IsOpen() || !IsOlderKey(node, key))
        return HAFS_DEV_OP_ERROR;
    device.node = node.Release();
    device.bitLen = key.bitLen;
    device.ulDevType = key.ulDevType;
    return HAFS_SUCCESS;
}

} // namespace

unsigned long DIduSCListDevs(char *pszDrives, unsigned long *pulDrivesLen,
                             unsigned long *pulDriveNum)
{
    DIdu_InitLog(kLogName);
    DIdu_DebugPrintOneStr("DIduSCListDevs begin");
    if (!pulDrivesLen)
        return HAFS_SUCCESS;
    if (!MSCListDevs()) {
        const unsigned long result = MyListDevs();
        if (result != HAFS_SUCCESS) {
            DIdu_DebugPrintDWORD("DIduSCListDevs End, ulRet", result);
            return HAFS_SUCCESS;
        }
    }
    unsigned long number = 0;
    const std::string names = GetAllDevs(number);
    const bool fits = pszDrives && *pulDrivesLen >= names.size();
    *pulDrivesLen = names.size();
    if (fits) {
        memcpy(pszDrives, names.data(), names.size());
        if (pulDriveNum)
            *pulDriveNum = number;
    }
    DIdu_DebugPrintDWORD("DIduSCListDevs End, number", number);
    return HAFS_SUCCESS;
}

unsigned long DIduSCConnectDev(char *pszDevice, int *phDevice)
{
    if (!pszDevice || !phDevice)
        return HAFS_INVALID_PARAMETER;
    *phDevice = -1;
    DIdu_InitLog(kLogName);
    DIDU_INFO key;
    if (!GetDIduInfo(pszDevice, key))
        return HAFS_OUT_OF_MEMORY; // the code that callers know for an unknown name
    DIDU_DEV device;
    device.szKeyName = key.szDevicePath;
    device.bitLen = key.bitLen;
    device.ulDevType = key.ulDevType;
    device.ulProtocolType = key.ulProtocolType;
    const unsigned long result = key.ulProtocolType == kScsiNode
                                     ? ConnectNode(key.szDevicePath, device)
                                     : MyConnectDev(key.szDevicePath, &device.hDevice);
    DIdu_DebugPrintDWORD("DIduSCConnectDev End, ulRet", result);
    if (result != HAFS_SUCCESS)
        return result;
    *phDevice = SaveDevHandle(device);
    return HAFS_SUCCESS;
}

unsigned long DIduSCDisconnectDev(int hDevice)
{
    if (hDevice < 0)
        return HAFS_INVALID_PARAMETER;
    const std::shared_ptr<OpenKey> key = DelDevHandle(hDevice);
    if (!key)
        return HAFS_UNKNOWN_ERROR;
    if (key->Device().ulProtocolType != kScsiNode)
        MyDisconnectDev(hDevice);
    return HAFS_SUCCESS;
}

unsigned long DIduSCBeginTransaction(int hDevice)
{
    const std::shared_ptr<OpenKey> key = GetDevHandleInfo(hDevice);
    return key ? key->Take() : HAFS_UNKNOWN_ERROR;
}

unsigned long DIduSCEndTransaction(int hDevice)
{
    const std::shared_ptr<OpenKey> key = GetDevHandleInfo(hDevice);
    return key ? key->Give() : HAFS_UNKNOWN_ERROR;
}

unsigned long DIduSCResetCard(int, unsigned char *, unsigned long *)
{
    return HAFS_SUCCESS;
}

unsigned long DIduSCResetController(int, unsigned long)
{
    return HAFS_SUCCESS;
}

unsigned long DIduSCGetSDKVersion(char *, unsigned long *)
{
    return HAFS_SUCCESS;
}

unsigned long DIduSCGetSCIOType(int, unsigned long *)
{
    return HAFS_SUCCESS;
}

unsigned long DIduSCGetFirmwareVer(int, unsigned char *, unsigned long *pulLen)
{
    if (!pulLen)
        return HAFS_INVALID_PARAMETER;
    *pulLen = 0;
    return HAFS_SUCCESS;
}

unsigned long DIduSCGetFlashID(int hDevice, unsigned char *pbFlashId, unsigned long *pulLen)
{
    return DIduSCGetFirmwareVer(hDevice, pbFlashId, pulLen);
}
