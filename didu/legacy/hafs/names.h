#pragma once

#include <string>

// Full names in the hidden area: "\folder\file". Malformed ones throw HAFS_INVALID_PARAMETER, too
// long ones HAFS_NAME_TOO_LONG.

constexpr size_t kLongestName = 255; // units

// The name as it is, without a backslash at its end.
std::u16string IN_CheckHAFileName(const char16_t *name);
std::u16string CheckDirectoryName(const char16_t *name); // may be the root: "\"
std::u16string IN_GetFileName(const char16_t *pattern);  // may hold '*'

struct SplitName
{
    std::u16string directory; // with its backslash
    std::u16string name;
};
SplitName HAFsDetachPath(const std::u16string &name);

std::string PinOf(const char16_t *pin); // may be empty; a long one throws HAFS_PIN_LENGTH_ERROR
