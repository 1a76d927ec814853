#pragma once

#include <cstdint>
#include <string>
#include <vector>

// The keys of this machine, in a shared memory that every process and every older library use
// together. A key keeps its name as long as it keeps its place there.

enum ScProtocol : uint64_t
{
    kScsiNode = 1,
    kUsbHid = 2,
    kUsbCcid = 4,
    kUsbBulkOnly = 8
};

struct DIDU_INFO
{
    uint64_t ulIndex; // place + 1; 0: a free one
    int32_t bitLen;   // frame size: 4096 or 250
    char szDevicePath[256];
    char szKeyName[33]; // of a key that was only just found, this is the name without its number
    uint64_t DeviceNumber;
    uint64_t ulDevType; // 1 to 3
    uint64_t ulProtocolType;
};
static_assert(sizeof(DIDU_INFO) == 328, "other programs know it so");

// Brings the list up to date with what a search found on SCSI nodes, or over USB; keys that the
// search couldn't see stay.
enum class Search
{
    ScsiNodes,
    Usb
};
void MergeDIduInfo(const std::vector<DIDU_INFO> &found, Search search);

// All names, each with its closing zero, and another zero.
std::string GetAllDevs(unsigned long &number);
bool GetDIduInfo(const char *name, DIDU_INFO &key);
