#pragma once

#include "didu/transport/keylink.h"

#include <atomic>
#include <memory>
#include <string>

// One connection to a key. The transport closes when the last call that uses it has ended, so that
// a disconnect never pulls it away from under another thread.
struct hafs_device
{
    hafs_device(msc_handle *openTransport, std::string deviceName)
        : transport(openTransport), name(std::move(deviceName))
    {
    }
    ~hafs_device() { msc_close(transport); }
    hafs_device(const hafs_device &) = delete;
    hafs_device &operator=(const hafs_device &) = delete;

    enum Bulk
    {
        NotProbed = -1,
        Off = 0,
        On = 1
    };

    msc_handle *const transport;
    const std::string name;
    std::atomic<int> bulk{NotProbed};
};

using DevicePointer = std::shared_ptr<hafs_device>;

// The device behind a caller's number. Ends the call when there is none.
DevicePointer get_device(int number);
