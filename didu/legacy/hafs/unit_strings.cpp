#include "didu/legacy/hafs/unit_strings.h"

#include "didu/shared/hafs_codes.h"
#include "didu/shared/utf_text.h"

#include <algorithm>
#include <cstring>
#include <string_view>

namespace
{

constexpr int kMostBytes = 6; // of a character

const char16_t *PlaceOf(const char16_t *text, size_t found)
{
    return found == std::u16string_view::npos ? nullptr : text + found;
}

} // namespace

char16_t *VELKStrCpy(char16_t *target, const char16_t *source)
{
    return VELKStrnCpy(target, source, VELKStrLen(source) + 1);
}

char16_t *VELKStrnCpy(char16_t *target, const char16_t *source, size_t number)
{
    std::copy_n(source, number, target);
    return target;
}

char16_t *VELKStrCat(char16_t *target, const char16_t *source)
{
    VELKStrCpy(target + VELKStrLen(target), source);
    return target;
}

int VELKStrCmp(const char16_t *one, const char16_t *other)
{
    return VELKStrnCmp(one, other, SIZE_MAX);
}

int VELKStrnCmp(const char16_t *one, const char16_t *other, size_t most)
{
    for (; most > 0; --most, ++one, ++other) {
        if (*one != *other)
            return *one < *other ? -1 : 1;
        if (*one == 0)
            break;
    }
    return 0;
}

const char16_t *VELKStrchr(const char16_t *text, char16_t unit)
{
    return PlaceOf(text, std::u16string_view(text).find(unit));
}

const char16_t *VELKStrrchr(const char16_t *text, char16_t unit)
{
    return PlaceOf(text, std::u16string_view(text).rfind(unit));
}

const char16_t *VELKStrStr(const char16_t *text, const char16_t *part)
{
    return *part == 0 ? nullptr : PlaceOf(text, std::u16string_view(text).find(part));
}

size_t UTFToUnicode(const char *utf8, char16_t *output, size_t capacity)
{
    const size_t bytes = strlen(utf8);
    std::u16string text(bytes + 1, u'\0');
    const int length = utf8_to_utf16(utf8, bytes, text.data(), text.size());
    if (length < 0 || static_cast<size_t>(length) > capacity)
        return 0;
    return text.copy(output, static_cast<size_t>(length)) + 1;
}

size_t UnicodeToUTF(const char16_t *text, char *output, size_t capacity)
{
    std::string utf8(3 * VELKStrLen(text) + 1, '\0');
    const int length = utf16_to_utf8(text, utf8.data(), utf8.size());
    if (length < 0 || static_cast<size_t>(length) > capacity)
        return 0;
    return utf8.copy(output, static_cast<size_t>(length)) + 1;
}

int enc_get_utf8_size(unsigned char first)
{
    if (first < 0x80)
        return 0;
    if (first < 0xC0)
        return -1;
    int bytes = 2;
    while (bytes < kMostBytes && (first & 0x80 >> bytes) != 0)
        ++bytes;
    return bytes;
}

uint32_t enc_unicode_to_utf8_one(uint32_t character, unsigned char *output, size_t capacity)
{
    if (!output || capacity < kMostBytes || character > 0x7FFFFFFF)
        return HAFS_INVALID_PARAMETER;
    if (character < 0x80) {
        *output = static_cast<unsigned char>(character);
        return 1;
    }
    // Each byte behind the first has 6 bits; the first has what its announcement leaves.
    int bytes = 2;
    while (character >> (5 * bytes + 1) != 0)
        ++bytes;
    for (int i = bytes - 1; i > 0; --i, character >>= 6)
        output[i] = static_cast<unsigned char>(0x80 | (character & 0x3F));
    output[0] = static_cast<unsigned char>(0xFF00 >> bytes | character);
    return static_cast<uint32_t>(bytes);
}

uint32_t enc_utf8_to_unicode_one(const unsigned char *input, uint32_t *character)
{
    const int bytes = enc_get_utf8_size(*input);
    if (bytes < 0 || *input > 0xFD)
        return 0;
    if (bytes == 0) {
        *character = *input;
        return 1;
    }
    uint32_t value = *input & 0x7Fu >> bytes;
    for (int i = 1; i < bytes; ++i) {
        if ((input[i] & 0xC0) != 0x80)
            return 0;
        value = value << 6 | (input[i] & 0x3F);
    }
    *character = value;
    return static_cast<uint32_t>(bytes);
}
