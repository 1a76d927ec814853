#pragma once

#include "didu/legacy/hafs/hafs.h"

#include <filesystem>
#include <string>

// Names and PINs as callers give them: UTF-16, on Windows texts in the system's code page. Host
// paths are in that too, else in UTF-8.

#ifdef _WIN32
std::u16string UnitsOf(const char *text); // throws HAFS_INVALID_PARAMETER
std::filesystem::path PathOf(const char *text);
#else
inline std::u16string UnitsOf(const char16_t *text)
{
    return text;
}
inline std::filesystem::path PathOf(const char *text)
{
    return text;
}
#endif
// False when it is too long for the record.
bool FillName(HAFS_ENTRY &entry, const std::u16string &name);
