#include "didu/hafs/key_command.h"

#include "didu/hafs/command_channel.h"
#include "didu/shared/failure.h"
#include "didu/shared/hafs_codes.h"
#include "didu/shared/hafs_commands.h"
#include "didu/shared/utf_text.h"

#include <algorithm>
#include <cassert>
#include <cstring>

namespace
{

constexpr size_t kLongestPath = 768; // in UTF-8, with a closing zero

uint32_t TimeFor(uint16_t code)
{
    switch (code) {
    case hafs_commands::kFormat:
    case hafs_commands::kFormatWithKey:
        return 30000;
    case hafs_commands::kReadPiece:
    case hafs_commands::kWritePiece:
    case hafs_commands::kDeleteDirectory:
        return 10000;
    default:
        return 5000;
    }
}

} // namespace

Payload &Payload::Number(uint32_t value)
{
    uint8_t bytes[4];
    write_le32(bytes, value);
    return Bytes(bytes, sizeof bytes);
}

Payload &Payload::Bytes(const void *data, size_t size)
{
    assert(size <= kCapacity - m_size);
    if (size > 0)
        memcpy(m_bytes + m_size, data, size);
    m_size += size;
    return *this;
}

void build_path_payload(const char16_t *path, Payload &payload)
{
    char utf8[kLongestPath];
    const int length = utf16_to_utf8(path, utf8, sizeof utf8);
    Require(length >= 0, HAFS_NAME_TOO_LONG);
    std::replace(utf8, utf8 + length, '\\', '/');
    payload.Byte(static_cast<uint8_t>(length)).Byte(static_cast<uint8_t>(length >> 8));
    payload.Bytes(utf8, static_cast<size_t>(length));
}

unsigned long Send(const hafs_device &device, uint16_t code, const Payload &payload,
                   uint8_t *answer, size_t *answerLength, bool *answerLost)
{
    return hafs_transact(device.transport, code, payload.Data(), payload.Size(), answer,
                         answerLength, TimeFor(code), answerLost);
}
