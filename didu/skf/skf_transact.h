#pragma once

#include "didu/transport/keylink.h"

#include <cstddef>
#include <cstdint>

// Sends one command to a key and waits for its answer, alone among all threads and programs. The
// expected data length goes in through responseLength, the length of what the key sent comes out (0
// without an answer): no more than expected was copied. Returns a SAR_ code.
uint32_t skf_transact(msc_handle *transport, uint16_t code, const uint8_t *payload,
                      size_t payloadLength, uint8_t *response, size_t *responseLength,
                      uint32_t timeoutMs);
