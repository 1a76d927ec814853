#pragma once

// Whether a name that a key lists may become a file or folder of the host. Keys get lost, swapped
// and tampered with: a name must never lead out of the folder that the user chose.
bool IsSafeHostName(const char *name);
