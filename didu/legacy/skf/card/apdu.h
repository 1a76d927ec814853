#pragma once

#include "didu/shared/secret_bytes.h"

// A command for the card, built piece by piece. Numbers are big-endian. Most data are elements: a
// tag, then a value of fixed size, or its length in two bytes and the value.
class Apdu
{
public:
    // The class byte, the instruction and two parameters.
    explicit Apdu(uint32_t head)
        : m_bytes{static_cast<uint8_t>(head >> 24), static_cast<uint8_t>(head >> 16),
                  static_cast<uint8_t>(head >> 8), static_cast<uint8_t>(head)}
    {
    }

    Apdu &Byte(unsigned value)
    {
        m_bytes.push_back(static_cast<uint8_t>(value));
        return *this;
    }
    Apdu &Short(unsigned value) { return Byte(value >> 8).Byte(value); }
    Apdu &Bytes(const ByteView &bytes)
    {
        Append(m_bytes, bytes);
        return *this;
    }
    Apdu &Element(uint8_t tag, const ByteView &value)
    {
        return Byte(tag).Short(static_cast<unsigned>(value.size)).Bytes(value);
    }

    size_t DataLength() const { return m_bytes.size() - kHead; }
    SecretBytes Data() const { return ByteView(m_bytes).From(kHead).Copy(); } // without the head

    // The whole command, with the length of its data in one byte or, behind two zeros, in two.
    SecretBytes WithShortLength() const;
    SecretBytes WithLongLength() const;
    // Without data, but with the length of the answer that is wanted.
    SecretBytes Wanting(uint8_t length) const;
    SecretBytes WantingLong(size_t length) const;

private:
    static constexpr size_t kHead = 4;
    SecretBytes WithLength(std::initializer_list<size_t> length) const;

    SecretBytes m_bytes;
};
