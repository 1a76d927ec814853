#include "didu/shared/plain_name.h"

#include <cstring>

#ifdef _WIN32
constexpr char kForbidden[] = "/\\:*?\"<>|"; // a colon leads to another drive, or behind a file
#else
constexpr char kForbidden[] = "/\\";
#endif

bool IsPlainName(const char *name)
{
    return *name != 0 && strcmp(name, ".") != 0 && strcmp(name, "..") != 0 &&
           strpbrk(name, kForbidden) == nullptr;
}
