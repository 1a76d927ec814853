#pragma once

#include "didu/transport/keylink.h"

// While it lives, its thread has the key, in the state that a command needs which needn't be sent
// itself. What else that command means for those within is told at arb_enter.
class KeyTurn
{
public:
    KeyTurn(msc_handle *transport, uint16_t code, const uint8_t *payload, size_t payloadLength,
            int32_t timeoutMs = -1)
        : m_transport(transport),
          m_code(code),
          m_refusal(arb_enter(transport, code, payload, payloadLength, timeoutMs))
    {
    }
    ~KeyTurn()
    {
        constexpr uint32_t kNotDone = 0x0A000001; // the arbiter has nothing to remember
        if (m_refusal == 0)
            arb_exit(m_transport, m_code, nullptr, 0, kNotDone);
    }
    KeyTurn(const KeyTurn &) = delete;
    KeyTurn &operator=(const KeyTurn &) = delete;

    uint32_t Refusal() const { return m_refusal; } // a SAR_ code; 0 when the thread has the key

private:
    msc_handle *const m_transport;
    const uint16_t m_code;
    const uint32_t m_refusal;
};
