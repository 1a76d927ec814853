#include "didu/testkit/older/card_command.h"

constexpr uint8_t kRawArea = 0x30;

CardCommand CardCommand::From(const uint8_t *command, size_t length)
{
    if (length < 4)
        throw Refusal{0x6700};
    CardCommand parsed{command[0], command[1], command[2], command[3], 0, 0, {}, length};
    if (length == 4)
        return parsed;
    const bool hasP3 = parsed.classByte == kRawArea && length > 5;
    const bool isLong = hasP3 || (length > 5 && command[4] == 0);
    if (hasP3)
        parsed.p3 = command[4];
    const size_t header = isLong ? 8 : 5;
    if (length < header)
        throw Refusal{0x6700};
    parsed.length = isLong ? command[6] * 256u + command[7] : command[4];
    parsed.data.assign(command + header, command + length);
    return parsed;
}
