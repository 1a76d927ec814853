#include "didu/hafs/connections.h"
#include "didu/hafs/export.h"
#include "didu/hafs/hafs.h"
#include "didu/hafs/open_objects.h"

#include <algorithm>
#include <array>
#include <cctype>
#include <cstring>
#include <mutex>
#include <vector>

namespace
{

constexpr int kSlots = 4;
constexpr size_t kLongestName = 127;
const std::string kNoName(1, '\0'); // equals no caller's text

std::mutex g_devicesMutex; // held for moments only
// Never destroyed: a program's other threads may still call while it exits.
std::array<DevicePointer, kSlots> &g_devices = *new std::array<DevicePointer, kSlots>;
std::mutex g_connectMutex; // one thread connects at a time

int SlotOf(const std::string &name)
{
    const auto isNamed = [&](const DevicePointer &device) {
        return device && device->name == name;
    };
    const auto found = std::find_if(g_devices.begin(), g_devices.end(), isNamed);
    return found == g_devices.end() ? -1 : int(found - g_devices.begin());
}

int SlotOf(const msc_handle *transport)
{
    const auto uses = [&](const DevicePointer &device) {
        return device && device->transport == transport;
    };
    const auto found = std::find_if(g_devices.begin(), g_devices.end(), uses);
    return found == g_devices.end() ? -1 : int(found - g_devices.begin());
}

int FreeSlot()
{
    const auto found = std::find(g_devices.begin(), g_devices.end(), nullptr);
    Require(found != g_devices.end(), HAFS_UNKNOWN_ERROR);
    return int(found - g_devices.begin());
}

// Puts a device, or nothing, into a slot. What was open in the one before it is over.
void Fill(int slot, DevicePointer device)
{
    {
        const std::lock_guard<std::mutex> lock(g_devicesMutex);
        g_devices[slot].swap(device);
    }
    if (device)
        ForgetOpenObjects(*device);
}

std::vector<msc_device_entry> ListedKeys()
{
    std::vector<msc_device_entry> keys(kSlots);
    keys.resize(std::max(0, msc_enumerate(keys.data(), kSlots)));
    return keys;
}

bool LooksListed(const std::string &name)
{
    const std::string prefix = "DIDU_";
    return name.size() > prefix.size() && name.compare(0, prefix.size(), prefix) == 0 &&
           std::all_of(name.begin() + prefix.size(), name.end(),
                       [](unsigned char character) { return std::isdigit(character); });
}

// A name that was given to a key stands for that key alone. Any other text means "my key", which is
// clear only while there is one.
const msc_device_entry *ChooseKey(const std::vector<msc_device_entry> &keys,
                                  const std::string &name)
{
    for (const msc_device_entry &key : keys)
        if (name == key.name)
            return &key;
    return keys.size() == 1 && !LooksListed(name) ? &keys.front() : nullptr;
}

int Connect(const std::string &name)
{
    const std::lock_guard<std::mutex> oneAtATime(g_connectMutex);
    int slot = SlotOf(name);
    if (slot >= 0) {
        debug_log_msg("HAFS", "ConnectDev: hDevice=%d name match — reconnecting", slot);
        Fill(slot, nullptr);
    } else {
        slot = FreeSlot();
    }

    const std::vector<msc_device_entry> keys = ListedKeys();
    const msc_device_entry *key = ChooseKey(keys, name);
    Require(key, HAFS_NO_DEVICE);
    msc_handle *transport = msc_open(key->path);
    Require(transport, HAFS_DEV_OP_ERROR);
    msc_set_device_key(transport, key->naming_key);
    Fill(slot, std::make_shared<hafs_device>(transport, name));
    return slot;
}

} // namespace

DevicePointer get_device(int number)
{
    Require(number >= 0 && number < kSlots, HAFS_INVALID_PARAMETER);
    const std::lock_guard<std::mutex> lock(g_devicesMutex);
    Require(g_devices[number] != nullptr, HAFS_INVALID_PARAMETER);
    return g_devices[number];
}

unsigned long HAFS_ListDevs(char *names, unsigned long *length, unsigned long *count)
{
    return Export("ListDevs", [&] {
        Require(length && count, HAFS_INVALID_PARAMETER);
        const std::vector<msc_device_entry> keys = ListedKeys();
        std::string list;
        for (const msc_device_entry &key : keys)
            list.append(key.name).push_back('\0');
        list.push_back('\0');

        *count = keys.size();
        const unsigned long capacity = *length;
        *length = list.size();
        Require(!names || capacity >= list.size(), HAFS_BUFFER_TOO_SMALL);
        if (names)
            memcpy(names, list.data(), list.size());
    });
}

unsigned long HAFS_ConnectDev(const char *name, int *device)
{
    return Export("ConnectDev", [&] {
        Require(name && device, HAFS_INVALID_PARAMETER);
        debug_log_msg("HAFS", "ConnectDev: drive=%s", name);
        *device = Connect(std::string(name).substr(0, kLongestName));
    });
}

unsigned long HAFS_ConnectDevWithCtx(msc_handle *transport, const char *name, int *device)
{
    return Export("ConnectDevWithCtx", [&] {
        Require(transport && device, HAFS_INVALID_PARAMETER);
        const std::string cutName = name ? std::string(name).substr(0, kLongestName) : kNoName;

        const std::lock_guard<std::mutex> oneAtATime(g_connectMutex);
        int slot = SlotOf(transport); // given before: it must not be closed, nor have two owners
        const bool isSame = slot >= 0;
        if (!isSame && name)
            slot = SlotOf(cutName);
        const bool isReused = slot >= 0;
        if (!isReused)
            slot = FreeSlot();
        if (!isSame) {
            auto taken = std::make_shared<hafs_device>(transport, cutName);
            if (isReused)
                taken->bulk = g_devices[slot]->bulk.load();
            Fill(slot, std::move(taken));
        }
        *device = slot;
        debug_log_msg("HAFS", "ConnectDevWithCtx: rv=0x%08lX hDevice=%d%s", 0ul, slot,
                      isReused ? " (reused)" : "");
    });
}

unsigned long HAFS_DisconnectDev(int device)
{
    return Export("DisconnectDev", device, [&] {
        const std::lock_guard<std::mutex> oneAtATime(g_connectMutex);
        get_device(device);
        Fill(device, nullptr);
    });
}
