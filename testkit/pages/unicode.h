#pragma once

#include <string>

namespace testkit
{

inline std::u32string ToCodePoints(const std::string &utf8)
{
    std::u32string text;
    for (size_t i = 0; i < utf8.size();) {
        const auto first = static_cast<unsigned char>(utf8[i]);
        const size_t length = first < 0x80 ? 1 : first < 0xe0 ? 2 : first < 0xf0 ? 3 : 4;
        char32_t character = length == 1 ? first : first & (0x7f >> length);
        for (size_t j = 1; j < length && i + j < utf8.size(); j++)
            character = character << 6 | (static_cast<unsigned char>(utf8[i + j]) & 0x3f);
        text += character;
        i += length;
    }
    return text;
}

} // namespace testkit
