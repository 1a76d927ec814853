#include "didu/legacy/hafs/export.h"
#include "didu/legacy/hafs/files.h"
#include "didu/legacy/hafs/hafs.h"
#include "didu/legacy/hafs/key_commands.h"
#include "didu/legacy/hafs/load_transport.h"
#include "didu/legacy/hafs/log.h"
#include "didu/legacy/transport/didu_sc.h"

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <mutex>

namespace
{

// Keys go by numbers: drives "A:" to "Z:", the places of keys in the transport's list, and one
// device that has neither kind of name.
constexpr char kKeyName[] = "DUDAZI  MSCA";
constexpr int kFirstDrive = 256, kLastDrive = 511, kOtherDevice = 513, kBeforeFirstKey = 768;
#ifdef _WIN32
constexpr size_t kLongestOtherName = 33;
#else
constexpr size_t kLongestOtherName = 128;
#endif
constexpr size_t kSerialRoom = 34;

std::mutex g_mutex;
std::string g_szDevName; // of the other device, from the last listing; guarded by the mutex

// 0: it has no place in the list.
int IdOf(const std::string &name)
{
    const size_t digits = strlen(kKeyName);
    if (name.size() > 1 && name[1] == ':' && name[0] >= 'A' && name[0] <= 'Z')
        return kFirstDrive + name[0] - 'A';
    if (name.compare(0, digits, kKeyName) == 0 && name.size() >= digits + 2)
        return kBeforeFirstKey + 10 * (name[digits] - '0') + name[digits + 1] - '0';
    if (name.size() > kLongestOtherName || !g_szDevName.empty())
        return 0;
    g_szDevName = name;
    return kOtherDevice;
}

std::string NameOf(const char *id)
{
    const long number = strtol(id, nullptr, 10);
    char name[64];
    if (number > kBeforeFirstKey) { // also when the list has no such place: that is no other device
        snprintf(name, sizeof name, "%s%02ld", kKeyName, number - kBeforeFirstKey);
        return name;
    }
    if (number > kFirstDrive && number <= kLastDrive)
        return {static_cast<char>('A' + number - kFirstDrive), ':'};
    const std::lock_guard<std::mutex> lock(g_mutex);
    return g_szDevName;
}

// Each id takes four bytes.
std::string ListIds(unsigned long &number)
{
    const KeyLock lock(KeyLock::Global);
    const std::lock_guard<std::mutex> guard(g_mutex);
    g_szDevName.clear();
    std::string list;
    for (const std::string &name : COM_ListDevs())
        if (const int id = IdOf(name))
            list.append(std::to_string(id)).push_back('\0');
    number = static_cast<unsigned long>(list.size() / 4);
    list.push_back('\0');
    return list;
}

// The file system can't be read before the PIN is verified, and there is none before the first
// format: then the connection stands without it.
void MountIfPossible(const Connection &key)
{
    try {
        Volume::Mount(key);
    } catch (const Failure &failure) {
        if (key->FatInfo)
            throw;
        HAFSFsDebugPrintDWORD("No file system yet", failure.code);
    }
}

void Drop(const Connection &key, KeyLock::Patience patience = KeyLock::Patience::Waits)
{
    HAFSRemoveDevInfo(key->hDevice);
    ForgetOpenFiles(*key);
    ForgetListings(*key);
    Volume::Leave(*key, patience);
}

// A key that was pulled out may be back under the same name.
bool StillAnswers(const HAFS_DEV_INFO &key)
{
    uint32_t sectors = 0;
    uint8_t sectorsInPage = 0;
    const uint32_t result = COM_GetHASize(key.hDevice, sectors, sectorsInPage);
    return result == HAFS_SUCCESS || result == HAFS_PIN_NOT_VERIFIED;
}

int Connect(const std::string &name)
{
    const KeyLock lock(KeyLock::Global);
    if (const Connection known = FindConnection(name)) {
        if (StillAnswers(*known)) {
            HAFSIncreaseConnect(known->hDevice);
            return known->hDevice;
        }
        try {
            Drop(known);
        } catch (const Failure &failure) {
            HAFSFsDebugPrintDWORD("The old connection ended with", failure.code);
        }
    }
    int device = -1;
    Check(COM_ConnectDev(name, &device));
    const auto key = std::make_shared<HAFS_DEV_INFO>(name, device); // disconnects on any failure
    Check(COM_GetSN(device, key->szDevSN));
    Require(!key->szDevSN.empty() && key->szDevSN.size() < kSerialRoom, HAFS_UNKNOWN_ERROR);
    COM_GetChipSN(device, key->chip); // some keys don't know it
    try {
        MountIfPossible(key);
    } catch (const Failure &) {
        Volume::Leave(*key);
        throw;
    }
    HAFSAddFATInfo(key);
    return device;
}

// Connections end with the library. The program doesn't wait for others then: they will see that it
// is gone.
struct Ending
{
    ~Ending()
    {
        for (const Connection &key : AllConnections())
            try {
                Drop(key, KeyLock::Patience::GivesUp);
            } catch (const Failure &) { // nobody is left to hear of it
            }
    }
} g_ending;

} // namespace

uint32_t HAFS_ListDevs(char *list, unsigned long *length, unsigned long *count)
{
    return Export("HAFS_ListDevs", [&] {
        Require(length && count, HAFS_INVALID_PARAMETER);
        LoadTransport();
        unsigned long number = 0;
        const std::string ids = ListIds(number);
        const unsigned long room = *length;
        *length = static_cast<unsigned long>(ids.size());
        if (!list)
            return;
        Require(room >= ids.size(), HAFS_BUFFER_TOO_SMALL);
        memcpy(list, ids.data(), ids.size());
        *count = number;
    });
}

uint32_t HAFS_ConnectDev(const char *id, int *device)
{
    return Export("HAFS_ConnectDev", [&] {
        Require(id && device, HAFS_INVALID_PARAMETER);
        *device = -1;
        LoadTransport();
        *device = Connect(NameOf(id));
    });
}

uint32_t HAFS_DisconnectDev(int device)
{
    return Export("HAFS_DisconnectDev", [&] {
        const Connection key = ConnectionOf(device);
        if (HAFSDecreaseConnect(device))
            Drop(key);
    });
}

uint32_t HAFS_GetDevSN(int device, char *serial, unsigned long capacity)
{
    return Export("HAFS_GetDevSN", [&] {
        Require(serial != nullptr, HAFS_INVALID_PARAMETER);
        const Connection key = ConnectionOf(device);
        Require(capacity > key->szDevSN.size(), HAFS_BUFFER_TOO_SMALL);
        strcpy(serial, key->szDevSN.c_str());
    });
}

uint32_t HAFS_GetFirmwareVer(int device, uint8_t *, unsigned long *)
{
    return Export("HAFS_GetFirmwareVer", [&] {
        ConnectionOf(device);
        Fail(HAFS_NOT_SUPPORTED);
    });
}

uint32_t HAFS_GetFlashID(int device, uint8_t *, unsigned long *)
{
    return Export("HAFS_GetFlashID", [&] {
        ConnectionOf(device);
        Fail(HAFS_NOT_SUPPORTED);
    });
}

uint32_t HAFS_Transmit(int device, uint8_t *command, unsigned long commandLength, uint8_t *answer,
                       unsigned long *answerLength, unsigned long *status)
{
    return Export("HAFS_Transmit", [&] {
        const Connection key = ConnectionOf(device);
        const KeyLock lock(key->szDevSN);
        Check(static_cast<uint32_t>(DIduSCTransmit(device, command, commandLength, kScNormal,
                                                   answer, answerLength, status)));
    });
}
