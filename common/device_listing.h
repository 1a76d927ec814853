#pragma once

#include "common/common_device.h"

#include <string>
#include <vector>

// What the kernel tells about the devices of a machine. `root` is the folder that holds its /proc
// and /sys: empty for this machine.

// The kernel's list of input devices, as text; empty when there is none.
std::string ReadInputDeviceList(const std::string &root);

// Names in a folder, "video2" before "video10"; empty when it can't be read.
std::vector<std::string> ListFolder(const std::string &folder);
// What a file of the kernel says, trimmed; empty when it can't be read, as when its device has just
// gone.
std::string ReadAttribute(const std::string &path);

// Input devices in the order of the list, then cameras without one, then the other USB devices.
std::vector<tagDeviceInfo> ListDevices(const std::string &root, const std::string &inputDeviceList);
