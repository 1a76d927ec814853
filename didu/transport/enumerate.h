#pragma once

#include "didu/transport/keylink.h"

#include <vector>

// The plugged-in keys, by name; false when the devices or the names can't be read.
bool ListKeys(std::vector<msc_device_entry> &entries);
