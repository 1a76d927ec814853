#pragma once

#include "didu/legacy/hafs/connections.h"

constexpr size_t kAreaKeyLength = 16;

// Makes an empty file system. A valid layout stays as it is. With a key for the area there must be
// one, and the key of the area is set before. Throws Failure.
void HAFSFormat(const Connection &key, bool wipesFiles, const uint8_t *areaKey);
