#pragma once

#include "testkit/machine/usb_device_files.h"

#include <string>
#include <vector>

enum class KeyNodeKind
{
    ScsiGeneric, // /dev/sg0
    CdDrive,     // /dev/sr0
    Usb,         // /dev/bus/usb/001/002: no driver of the kernel takes it
};

// What the kernel and udev show of one plugged-in key.
class KeyFiles
{
public:
    // number tells the keys that are plugged in apart; it names the node. inquiry is what the
    // kernel has read from the key: vendor (8 characters) and product; empty: it isn't shown.
    KeyFiles(const std::string &root, const UsbIdentity &identity, KeyNodeKind kind, int number,
             const std::string &inquiry = "");

    // The node that such a key will have.
    static std::string NodeOf(const UsbIdentity &identity, KeyNodeKind kind, int number);
    const std::string &Node() const { return m_node; }
    // Their folders in /sys, outermost first.
    const std::vector<std::string> &Devices() const { return m_devices; }

private:
    void AddScsiDevice(KeyNodeKind kind, int number, const std::string &inquiry);

    const std::string m_node;
    UsbDeviceFiles m_files;
    std::vector<std::string> m_devices;
};
