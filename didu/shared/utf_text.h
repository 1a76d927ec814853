#pragma once

#include <cstddef>

// Names and PINs of the hidden area between UTF-16, as callers give them, and UTF-8, as keys and
// the host keep them. Both write a closing zero and answer the length without it, or -1 when the
// text is malformed or doesn't fit; the output is then undefined.
int utf16_to_utf8(const char16_t *text, char *output, size_t capacity);
int utf8_to_utf16(const char *text, size_t length, char16_t *output, size_t capacity);
