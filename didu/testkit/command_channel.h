#pragma once

#include "didu/testkit/faults.h"
#include "didu/testkit/firmware.h"

#include <optional>

// Where commands reach a key's firmware and its answers wait to be fetched. There is one answer for
// the whole key: whoever fetches gets it, once. Not locked: the key that owns it is.
class CommandChannel
{
public:
    struct Firmware
    {
        // An APDU in, the answer's data and status word out.
        std::function<Bytes(const uint8_t *command, size_t length)> answer;
        std::function<void()> powerUp;
        std::function<void()> pullOut; // of the machine, in the middle of a command
    };

    CommandChannel(FaultPlan &faults, Firmware firmware)
        : m_faults(faults), m_firmware(std::move(firmware))
    {
    }

    // Answers how long the key works on it.
    std::chrono::milliseconds Send(const uint8_t *command, size_t length);
    // Empty when there is no answer, none when it got lost on its way.
    std::optional<Bytes> Fetch();
    void Forget();

    // For transfers that are no APDUs: meets the faults that are planned for the code. A restart is
    // done already.
    FaultPlan::Verdict Meet(int code);
    void PullOut() { m_firmware.pullOut(); }

private:
    FaultPlan &m_faults;
    const Firmware m_firmware;
    Bytes m_answer;
    bool m_lost = false;
};
