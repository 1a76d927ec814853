#pragma once

#include "didu/transport/keylink.h"

// Destroys the handles of the container that a key calls by this number.
void DestroyContainer(msc_handle *transport, uint32_t firmwareHandle);
