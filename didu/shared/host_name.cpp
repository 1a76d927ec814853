#include "didu/shared/host_name.h"

#include <cstring>

bool IsSafeHostName(const char *name)
{
    return *name != 0 && strcmp(name, ".") != 0 && strcmp(name, "..") != 0 &&
           strpbrk(name, "/\\") == nullptr;
}
