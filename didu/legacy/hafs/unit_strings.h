#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

// Texts of 16-bit units with a closing zero, as callers give and get names and PINs, and their way
// to UTF-8 and back. The library itself mostly has them in a std::u16string.

inline size_t VELKStrLen(const char16_t *text)
{
    return std::char_traits<char16_t>::length(text);
}

char16_t *VELKStrCpy(char16_t *target, const char16_t *source);
char16_t *VELKStrnCpy(char16_t *target, const char16_t *source, size_t number); // no closing zero
char16_t *VELKStrCat(char16_t *target, const char16_t *source);

// -1, 0 or 1.
int VELKStrCmp(const char16_t *one, const char16_t *other);
int VELKStrnCmp(const char16_t *one, const char16_t *other, size_t most);

// Null when there is none. Neither a zero nor an empty text is ever found.
const char16_t *VELKStrchr(const char16_t *text, char16_t unit);
const char16_t *VELKStrrchr(const char16_t *text, char16_t unit);
const char16_t *VELKStrStr(const char16_t *text, const char16_t *part);

// 0 when the text is malformed or too long, and then nothing is written; else its length and 1.
// They add no closing zero.
size_t UTFToUnicode(const char *utf8, char16_t *output, size_t capacity);
size_t UnicodeToUTF(const char16_t *text, char *output, size_t capacity);

// One character at a time, in the original form of UTF-8 with up to 6 bytes.
int enc_get_utf8_size(unsigned char first); // 0: a character by itself; -1: the middle of one
// The number of bytes; HAFS_INVALID_PARAMETER without room for 6.
uint32_t enc_unicode_to_utf8_one(uint32_t character, unsigned char *output, size_t capacity);
uint32_t enc_utf8_to_unicode_one(const unsigned char *input, uint32_t *character); // 0: malformed
