#pragma once

#include "didu/testkit/firmware.h"

// Takes the data of a newer key's command apart; a command that is too short is refused. Numbers
// are little-endian.
class Payload
{
public:
    Payload(const uint8_t *data, size_t length) : m_at(data), m_end(data + length) {}

    uint8_t Byte() { return *Take(1); }
    uint16_t Short()
    {
        const uint8_t *bytes = Take(2);
        return static_cast<uint16_t>(bytes[0] | bytes[1] << 8);
    }
    uint32_t Number()
    {
        const uint8_t *bytes = Take(4);
        return bytes[0] | bytes[1] << 8 | bytes[2] << 16 | uint32_t(bytes[3]) << 24;
    }
    // After its length in one byte, or in four.
    std::string Text() { return TextOf(Byte()); }
    std::string LongText() { return TextOf(Number()); }
    std::string TextOf(size_t length)
    {
        const auto *text = reinterpret_cast<const char *>(Take(length));
        return {text, length};
    }
    const uint8_t *Take(size_t length)
    {
        if (Left() < length)
            throw Refusal{0x6700};
        m_at += length;
        return m_at - length;
    }
    Bytes Rest()
    {
        const size_t length = Left();
        const uint8_t *data = Take(length);
        return {data, data + length};
    }
    size_t Left() const { return static_cast<size_t>(m_end - m_at); }

private:
    const uint8_t *m_at;
    const uint8_t *m_end;
};

inline void AppendNumber(Bytes &to, uint32_t value)
{
    for (int shift = 0; shift < 32; shift += 8)
        to.push_back(static_cast<uint8_t>(value >> shift));
}

inline Bytes NumberBytes(uint32_t value)
{
    Bytes bytes;
    AppendNumber(bytes, value);
    return bytes;
}

// The names of a map's entries, each with a NUL, and one more at the end; nothing when there are
// none.
template <class Map>
Bytes NameList(const Map &map)
{
    Bytes list;
    for (const auto &entry : map) {
        Append(list, entry.first);
        list.push_back(0);
    }
    if (!list.empty())
        list.push_back(0);
    return list;
}
