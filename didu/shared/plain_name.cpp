#include "didu/shared/plain_name.h"

#include <cstring>

bool IsPlainName(const char *name)
{
    return *name != 0 && strcmp(name, ".") != 0 && strcmp(name, "..") != 0 &&
           strpbrk(name, "/\\") == nullptr;
}
