#pragma once

#include <cstddef>
#include <cstdint>

// What an older key and its libraries know both. It comes with the keys, in a settings file:
// /etc/didu/legacykey.ini, on Windows didu\legacykey.ini in the folder of all programs' data, or
// the one that DIDU_LEGACYKEY_SETTINGS names. legacykey.example.ini lists the names.

// False when the file has no such value of that length.
bool ReadKeySecret(const char *name, uint8_t *value, size_t length);
