#include "didu/testkit/newer/newer_port.h"

#include "didu/transport/key_wire.h"

#include <algorithm>
#include <cstring>

namespace
{

constexpr uint8_t kTestUnitReady = 0x00;
constexpr uint8_t kInquiry = 0x12;
constexpr uint16_t kNoAnswerYet = 0x6400;

ScsiAnswer Refused()
{
    ScsiAnswer answer;
    answer.status = ScsiAnswer::kCheckCondition;
    return answer;
}

ScsiAnswer Fill(const ScsiCommand &command, const Bytes &data)
{
    ScsiAnswer answer;
    answer.moved = std::min(command.length, data.size());
    std::copy_n(data.begin(), answer.moved, command.data);
    return answer;
}

} // namespace

NewerPort::NewerPort(const Settings &settings, FaultPlan &faults, PowerSupply &power,
                     std::function<void()> pullOut)
    : m_bulkTransfers(settings.bulkTransfers),
      m_faults(faults),
      m_pullOut(std::move(pullOut)),
      m_firmware(settings.firmware, power)
{
}

void NewerPort::PowerUp()
{
    std::lock_guard lock(m_mutex);
    m_firmware.PowerUp();
    m_answer.clear();
    m_answerLost = false;
}

ScsiAnswer NewerPort::Execute(const ScsiCommand &command)
{
    std::lock_guard lock(m_mutex);
    const uint8_t *block = command.block;
    if (block[0] == kTestUnitReady)
        return {};
    if (block[0] == kInquiry)
        return Inquire(command);
    if (command.blockLength != key_wire::kBlockLength || !command.data)
        return Refused();
    if (block[0] == key_wire::kBulk && m_bulkTransfers)
        return MoveInBulk(command);
    if (block[0] != key_wire::kExchange ||
        key_wire::GetNumber(block + key_wire::kExchangeLengthAt) != command.length)
        return Refused();
    if (block[1] == key_wire::kSend && command.toDevice)
        return TakeCommand(command);
    if (block[1] == key_wire::kFetch && !command.toDevice)
        return GiveAnswer(command);
    return Refused();
}

ScsiAnswer NewerPort::Inquire(const ScsiCommand &command) const
{
    Bytes answer = {0, 0x80, 4, 2, key_wire::kInquiryLength - 5, 0, 0, 0}; // a removable disk
    Append(answer, std::string(key_wire::kInquiryVendor));
    Append(answer, std::string(key_wire::kInquiryProduct));
    Append(answer, std::string("1.00"));
    return Fill(command, answer);
}

// True when nothing is left to be done.
bool NewerPort::MeetsFault(int code, ScsiAnswer &answer, FaultPlan::Verdict &verdict)
{
    verdict = m_faults.Meet(code);
    answer.duration = verdict.delay;
    if (verdict.reboot) {
        m_firmware.PowerUp();
        m_answer.clear();
        m_answerLost = true;
    }
    return verdict.reboot;
}

ScsiAnswer NewerPort::TakeCommand(const ScsiCommand &command)
{
    ScsiAnswer done;
    done.moved = command.length;
    const int code = command.length > 2 ? command.data[1] << 8 | command.data[2] : 0;
    FaultPlan::Verdict fault;
    if (MeetsFault(code, done, fault))
        return done;
    m_answer.clear();
    if (fault.status)
        AppendStatus(m_answer, fault.status);
    else
        m_answer = m_firmware.Answer(command.data, command.length);
    m_answerLost = fault.loseAnswer;
    if (fault.unplug)
        m_pullOut();
    return done;
}

ScsiAnswer NewerPort::GiveAnswer(const ScsiCommand &command)
{
    if (m_answerLost) {
        ScsiAnswer lost;
        lost.hostStatus = ScsiAnswer::kBusError;
        return lost;
    }
    if (m_answer.empty())
        AppendStatus(m_answer, kNoAnswerYet);
    const ScsiAnswer given = Fill(command, m_answer);
    m_answer.clear();
    return given;
}

ScsiAnswer NewerPort::MoveInBulk(const ScsiCommand &command)
{
    const uint8_t *block = command.block;
    const uint8_t operation = block[1];
    const uint32_t file = key_wire::GetNumber(block + key_wire::kBulkHandleAt);
    const uint32_t position = key_wire::GetNumber(block + key_wire::kBulkPositionAt);
    const bool writes = operation == key_wire::kBulkWrite;
    if (key_wire::GetNumber(block + key_wire::kBulkLengthAt) != command.length ||
        command.length > key_wire::kLargestTransfer || writes != command.toDevice ||
        (!writes && operation != key_wire::kBulkRead))
        return Refused();

    ScsiAnswer done;
    FaultPlan::Verdict fault;
    if (MeetsFault(key_wire::kBulk << 8 | operation, done, fault))
        return Refused();
    if (file == 0 && !writes) { // asks whether there are bulk transfers
        memset(command.data, 0, command.length);
        done.moved = command.length;
        return done;
    }
    if (fault.status)
        return Refused();
    HiddenArea &files = m_firmware.Files();
    const std::optional<size_t> moved =
        writes ? files.Write(file, position, command.data, command.length)
               : files.Read(file, position, command.data, command.length);
    if (!moved)
        return Refused();
    done.moved = *moved;
    if (fault.loseAnswer) {
        done.hostStatus = ScsiAnswer::kBusError;
        done.moved = 0;
    }
    if (fault.unplug)
        m_pullOut();
    return done;
}
