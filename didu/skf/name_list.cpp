#include "didu/skf/name_list.h"

#include <cstring>

uint32_t ListNames(const Target &target, uint16_t code, LPSTR names, ULONG *length)
{
    if (!target.IsValid())
        return SAR_INVALIDHANDLEERR;
    if (!length)
        return SAR_INVALIDPARAMERR;
    uint8_t answer[512];
    size_t received = sizeof answer;
    if (const uint32_t result = target.Send(Command(code), answer, received))
        return result;
    const ULONG room = *length;
    *length = static_cast<ULONG>(received);
    if (!names) {
        if (received == 0)
            *length = 1;
        return SAR_OK;
    }
    if (room < received)
        return SAR_BUFFER_TOO_SMALL;
    memcpy(names, answer, received);
    return SAR_OK;
}

uint32_t CheckName(const char *name, size_t longest)
{
    const size_t length = strlen(name);
    return length >= 1 && length <= longest ? SAR_OK : SAR_NAMELENERR;
}
