#pragma once

#include "didu/transport/keylink.h"

#include <cstddef>
#include <cstdint>

// Sends one command of hafs_commands.h to the key and gives a result of hafs_codes.h. The length of
// the answer that is asked for goes in, the number of bytes copied comes out, 0 without an answer;
// a longer answer is cut.
//
// A command that got no answer is sent again only if running it twice does no harm. Else the result
// is HAFS_DEV_OP_ERROR and `answerLost` says that the key may have done it nevertheless.
unsigned long hafs_transact(msc_handle *transport, uint16_t code, const uint8_t *payload,
                            size_t payloadLength, uint8_t *answer, size_t *answerLength,
                            uint32_t timeoutMs, bool *answerLost = nullptr);

unsigned long sw_to_hafs_error(uint16_t statusWord);

// The longest answer that a key can give, status word included.
constexpr size_t kLongestAnswer = 65537;

// Log that an exported function was called, and how it ended; the result is passed on.
void hafs_flow_enter(const char *function, int device);
void hafs_flow_enter(const char *function, const void *handle);
unsigned long hafs_flow_ret(const char *function, unsigned long result);
