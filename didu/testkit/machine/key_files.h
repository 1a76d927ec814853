#pragma once

#include "testkit/machine/usb_device_files.h"

#include <string>

// What the kernel and udev show of one plugged-in key that is a mass-storage device.
class KeyFiles
{
public:
    // number tells the keys that are plugged in apart; it names the node.
    KeyFiles(const std::string &root, const UsbIdentity &identity, const std::string &vendor,
             const std::string &product, int number);

    const std::string &Node() const { return m_node; }                // "/dev/sg0"
    const std::string &UsbDevice() const { return m_files.Device(); } // its folder in /sys
    const std::string &NodeDevice() const { return m_nodeDevice; }

private:
    UsbDeviceFiles m_files;
    std::string m_node, m_nodeDevice;
};
