#include "didu/skf/name_list.h"

#include "didu/shared/give_bytes.h"

#include <cstring>

void ListNames(const Target &target, uint16_t code, LPSTR names, ULONG *length)
{
    Require(length);
    uint8_t answer[512];
    size_t received = sizeof answer;
    target.Send(Command(code), answer, received);
    GiveBytes({answer, received}, names, length);
    if (!names && received == 0)
        *length = 1;
}

void CheckName(const char *name, size_t longest)
{
    const size_t length = strlen(name);
    Require(length >= 1 && length <= longest, SAR_NAMELENERR);
}
