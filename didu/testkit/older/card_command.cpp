#include "didu/testkit/older/card_command.h"

CardCommand CardCommand::From(const uint8_t *command, size_t length)
{
    if (length < 4)
        throw Refusal{0x6700};
    CardCommand parsed{command[0], command[1], command[2], command[3], 0, {}, length};
    if (length == 4)
        return parsed;
    const bool isLong = length > 5 && command[4] == 0;
    const size_t header = isLong ? 8 : 5;
    if (length < header)
        throw Refusal{0x6700};
    parsed.length = isLong ? command[6] * 256u + command[7] : command[4];
    parsed.data.assign(command + header, command + length);
    return parsed;
}
