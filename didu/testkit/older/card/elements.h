#pragma once

#include "didu/testkit/older/card_command.h"

#include <map>

// The data of most card commands: a row of elements, each a tag and a value. Which values have a
// fixed size and which a length in front is told by a table for each kind of command. Zeros between
// them only fill gaps.
class Elements
{
public:
    // Sizes in a table besides fixed ones
    static constexpr int kShortLength = -1; // a length of one byte
    static constexpr int kLongLength = -2;  // of two bytes
    static constexpr int kToTheEnd = -3;
    using Table = std::map<uint8_t, int>;

    Elements(const Bytes &data, const Table &table)
    {
        CardData left(data);
        while (left.Left() > 0) {
            const uint8_t tag = left.Byte();
            if (tag == 0)
                continue;
            const auto size = table.find(tag);
            if (size == table.end())
                throw Refusal{0x6A80};
            m_values[tag] = size->second == kShortLength  ? left.Take(left.Byte())
                            : size->second == kLongLength ? left.Field()
                            : size->second == kToTheEnd
                                ? left.Rest()
                                : left.Take(static_cast<size_t>(size->second));
        }
    }

    bool Has(uint8_t tag) const { return m_values.count(tag) > 0; }
    // Refuses when it is missing.
    const Bytes &operator[](uint8_t tag) const
    {
        const auto found = m_values.find(tag);
        if (found == m_values.end())
            throw Refusal{0x6A80};
        return found->second;
    }
    uint32_t Number(uint8_t tag) const
    {
        uint32_t number = 0;
        for (const uint8_t byte : (*this)[tag])
            number = number << 8 | byte;
        return number;
    }

private:
    std::map<uint8_t, Bytes> m_values;
};
