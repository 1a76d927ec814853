/*
 * Applies the planned faults to commands on their way to the firmware and keeps the one answer
 * until it is fetched. After a reboot the answer counts as lost until Forget or the next command
 * that runs through.
 */
#include "didu/testkit/command_channel.h"

FaultPlan::Verdict CommandChannel::Meet(int code)
{
    const FaultPlan::Verdict fault = m_faults.Meet(code);
    if (fault.reboot) {
        m_firmware.powerUp();
        m_answer.clear();
        m_lost = true;
    }
    return fault;
}

std::chrono::milliseconds CommandChannel::Send(const uint8_t *command, size_t length)
{
    // Faults are looked up by the second and third byte: 00 A4 04 gives 0xA404. Shorter commands
    // count as 0.
    const FaultPlan::Verdict fault = Meet(length > 2 ? command[1] << 8 | command[2] : 0);
    if (fault.reboot)
        return fault.delay;
    m_answer.clear();
    if (fault.status)
        AppendStatus(m_answer, fault.status);
    else
        m_answer = m_firmware.answer(command, length);
    m_lost = fault.loseAnswer;
    if (fault.unplug)
        m_firmware.pullOut();
    return fault.delay;
}

std::optional<Bytes> CommandChannel::Fetch()
{
    if (m_lost)
        return std::nullopt;
    Bytes answer;
    answer.swap(m_answer);
    return answer;
}

void CommandChannel::Forget()
{
    m_answer.clear();
    m_lost = false;
}
