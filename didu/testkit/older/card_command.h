#pragma once

#include "didu/testkit/firmware.h"

// A command of an older key's card system, taken apart. The short form has a length in one byte,
// the long form two zeros and a length in two bytes; a length without data says how much is wanted.
struct CardCommand
{
    uint8_t classByte = 0, instruction = 0, p1 = 0, p2 = 0;
    size_t length = 0; // as announced: of the data, or of the answer
    uint8_t p3 = 0;    // only in commands of class 0x30, which have a long form alone
    Bytes data;
    size_t total = 0; // bytes of the whole command

    // Refuses what is cut short.
    static CardCommand From(const uint8_t *command, size_t length);

    uint32_t Head() const
    {
        return uint32_t(classByte) << 24 | uint32_t(instruction) << 16 | uint32_t(p1) << 8 | p2;
    }
    uint16_t Selector() const { return static_cast<uint16_t>(p1 << 8 | p2); }
};

// Takes the data of a command apart; numbers are big-endian.
class CardData
{
public:
    explicit CardData(const Bytes &data) : m_data(data) {}

    uint8_t Byte() { return Take(1)[0]; }
    uint16_t Short()
    {
        const Bytes bytes = Take(2);
        return static_cast<uint16_t>(bytes[0] << 8 | bytes[1]);
    }
    Bytes Take(size_t length)
    {
        if (Left() < length)
            throw Refusal{0x6700};
        const auto begin = m_data.begin() + static_cast<std::ptrdiff_t>(m_at);
        m_at += length;
        return {begin, begin + static_cast<std::ptrdiff_t>(length)};
    }
    // After its length in two bytes.
    Bytes Field() { return Take(Short()); }
    Bytes Rest() { return Take(Left()); }
    size_t Left() const { return m_data.size() - m_at; }
    size_t At() const { return m_at; }
    // The next byte without taking it; -1 at the end.
    int Next() const { return Left() > 0 ? m_data[m_at] : -1; }

private:
    const Bytes &m_data;
    size_t m_at = 0;
};
