#pragma once

#include "didu/testkit/faults.h"
#include "didu/testkit/older/card_command.h"

#include <optional>

// The chip's memory behind its files. As in all flash memory, writing only clears bits, and only
// erasing a whole page sets them again.
class CardRawArea
{
public:
    static constexpr size_t kPage = 4096, kSize = 16 * kPage;

    explicit CardRawArea(PowerSupply &power) : m_power(power), m_data(kSize, 0xFF) {}

    std::optional<Bytes> Answer(const CardCommand &command); // none for other commands

private:
    PowerSupply &m_power;
    Bytes m_data;
};
