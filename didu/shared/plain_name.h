#pragma once

// Whether a name stands for an entry of the folder it was listed in, on the host as well as on a
// key. Keys get lost, swapped and tampered with: what one lists must never lead out of the folder
// that the user chose.
bool IsPlainName(const char *name);
