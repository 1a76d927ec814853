#pragma once

#include <cstddef>
#include <cstdint>
#include <initializer_list>
#include <string>
#include <vector>

using Bytes = std::vector<uint8_t>;

inline void Append(Bytes &to, const void *data, size_t length)
{
    const auto *bytes = static_cast<const uint8_t *>(data);
    to.insert(to.end(), bytes, bytes + length);
}

inline void Append(Bytes &to, const Bytes &data)
{
    to.insert(to.end(), data.begin(), data.end());
}

inline void Append(Bytes &to, const std::string &text)
{
    to.insert(to.end(), text.begin(), text.end());
}

inline Bytes Join(std::initializer_list<Bytes> parts)
{
    Bytes joined;
    for (const Bytes &part : parts)
        Append(joined, part);
    return joined;
}

// The bytes must be there.
inline Bytes Part(const Bytes &bytes, size_t from, size_t length)
{
    const auto begin = bytes.begin() + static_cast<std::ptrdiff_t>(from);
    return {begin, begin + static_cast<std::ptrdiff_t>(length)};
}

inline Bytes FromHex(const std::string &text)
{
    Bytes bytes;
    for (size_t i = 0; i + 1 < text.size(); i += 2)
        bytes.push_back(static_cast<uint8_t>(std::stoi(text.substr(i, 2), nullptr, 16)));
    return bytes;
}

inline std::string ToHex(const Bytes &bytes)
{
    std::string text;
    for (const uint8_t byte : bytes) {
        text += "0123456789ABCDEF"[byte >> 4];
        text += "0123456789ABCDEF"[byte & 15];
    }
    return text;
}
