#include "didu/transport/pin_changes.h"

#include <algorithm>
#include <chrono>
#include <iterator>

namespace
{

// A hash (FNV-1a) that no two of a key's PINs share.
uint64_t HashOf(const std::string &application, uint32_t user)
{
    constexpr uint64_t kStart = 0xCBF29CE484222325, kPrime = 0x100000001B3;
    uint64_t hash = kStart;
    for (const unsigned char letter : application)
        hash = (hash ^ letter) * kPrime;
    return (hash ^ user) * kPrime;
}

} // namespace

void PinChanges::Add(const std::string &application, uint32_t user)
{
    if (m_count == 0)
        m_count =
            static_cast<uint64_t>(std::chrono::steady_clock::now().time_since_epoch().count());
    m_pins[m_count++ % std::size(m_pins)] = HashOf(application, user);
}

bool PinChanges::HasSince(uint64_t before, const std::string &application, uint32_t user) const
{
    const uint64_t pin = HashOf(application, user);
    const uint64_t newer = std::min<uint64_t>(m_count - before, std::size(m_pins));
    for (uint64_t i = 1; i <= newer; ++i)
        if (m_pins[(m_count - i) % std::size(m_pins)] == pin)
            return true;
    return false;
}
