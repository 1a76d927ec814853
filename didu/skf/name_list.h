#pragma once

#include "didu/skf/target.h"

// Asks for names and hands them over as the key sends them: with a zero after each and one more at
// the end. Without a buffer the length is told, at least 1.
uint32_t ListNames(const Target &target, uint16_t code, LPSTR names, ULONG *length);

// 1 to `longest` bytes, else SAR_NAMELENERR.
uint32_t CheckName(const char *name, size_t longest);
