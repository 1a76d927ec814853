#include "didu/testkit/older/card/card_raw_area.h"

#include <algorithm>

std::optional<Bytes> CardRawArea::Answer(const CardCommand &command)
{
    if (command.classByte != 0x30)
        return std::nullopt;
    if (command.instruction == 0x19)
        return Bytes{0, kSize >> 16, (kSize >> 8) & 0xFF, kSize & 0xFF};
    const size_t position = size_t(command.Selector()) << 8 | command.p3;
    if (position > kSize || command.length > kSize - position)
        throw Refusal{0x6B00};
    const auto begin = m_data.begin() + static_cast<std::ptrdiff_t>(position);
    switch (command.instruction) {
    case 0x13:
        if (m_power.TakePage())
            std::transform(command.data.begin(), command.data.end(), begin, begin,
                           [](uint8_t written, uint8_t old) { return written & old; });
        return Bytes();
    case 0x15:
        return Part(m_data, position, command.length);
    case 0x17:
        if (position % kPage != 0 || position == kSize)
            throw Refusal{0x6B00};
        if (m_power.TakePage())
            std::fill_n(begin, kPage, uint8_t(0xFF));
        return Bytes();
    }
    return std::nullopt;
}
