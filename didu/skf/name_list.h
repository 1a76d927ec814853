#pragma once

#include "didu/skf/target.h"

// Asks for a list of names and hands it on as the key sends it.
void ListNames(const Target &target, uint16_t code, LPSTR names, ULONG *length);

// Ends the call unless the name has 1 to `longest` bytes.
void CheckName(const char *name, size_t longest);
