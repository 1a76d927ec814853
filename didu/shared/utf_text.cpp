#include "didu/shared/utf_text.h"

#include <cstdint>

namespace
{

constexpr bool IsHighSurrogate(uint32_t unit)
{
    return (unit & 0xFC00) == 0xD800;
}

constexpr bool IsLowSurrogate(uint32_t unit)
{
    return (unit & 0xFC00) == 0xDC00;
}

int BytesInUtf8(uint32_t character)
{
    return character < 0x80 ? 1 : character < 0x800 ? 2 : character < 0x10000 ? 3 : 4;
}

// 0 for a byte that starts no character.
int BytesAnnouncedBy(uint8_t first)
{
    if (first < 0x80)
        return 1;
    if ((first & 0xE0) == 0xC0)
        return 2;
    if ((first & 0xF0) == 0xE0)
        return 3;
    return (first & 0xF8) == 0xF0 ? 4 : 0;
}

} // namespace

int utf16_to_utf8(const char16_t *text, char *output, size_t capacity)
{
    size_t length = 0;
    while (*text != 0) {
        uint32_t character = *text++;
        if (IsHighSurrogate(character)) {
            if (!IsLowSurrogate(*text))
                return -1;
            character = 0x10000 + ((character & 0x3FF) << 10) + (*text++ & 0x3FF);
        }
        const int bytes = BytesInUtf8(character);
        if (length + bytes >= capacity)
            return -1;
        if (bytes == 1) {
            output[length++] = static_cast<char>(character);
            continue;
        }
        const uint32_t announcement = 0xF00u >> bytes & 0xFF;
        output[length++] = static_cast<char>(announcement | character >> 6 * (bytes - 1));
        for (int rest = bytes - 2; rest >= 0; --rest)
            output[length++] = static_cast<char>(0x80 | (character >> 6 * rest & 0x3F));
    }
    if (length >= capacity)
        return -1;
    output[length] = 0;
    return static_cast<int>(length);
}

int utf8_to_utf16(const char *text, size_t length, char16_t *output, size_t capacity)
{
    size_t units = 0;
    for (size_t at = 0; at < length;) {
        const uint8_t first = static_cast<uint8_t>(text[at]);
        const int bytes = BytesAnnouncedBy(first);
        if (bytes == 0 || at + bytes > length)
            return -1;
        uint32_t character = bytes == 1 ? first : first & 0x7Fu >> bytes;
        for (int i = 1; i < bytes; ++i)
            character = character << 6 | (static_cast<uint8_t>(text[at + i]) & 0x3F);
        at += bytes;

        if (bytes == 4 && (character < 0x10000 || character > 0x10FFFF))
            return -1;
        if (units + (bytes == 4 ? 2 : 1) >= capacity)
            return -1;
        if (bytes == 4) {
            output[units++] = static_cast<char16_t>(0xD800 | (character - 0x10000) >> 10);
            output[units++] = static_cast<char16_t>(0xDC00 | (character & 0x3FF));
        } else {
            output[units++] = static_cast<char16_t>(character);
        }
    }
    if (units >= capacity)
        return -1;
    output[units] = 0;
    return static_cast<int>(units);
}
