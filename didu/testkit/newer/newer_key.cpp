#include "didu/testkit/newer/newer_key.h"

#include "didu/shared/byte_order.h"
#include "didu/testkit/machine/scsi_replies.h"
#include "didu/transport/key_wire.h"

namespace
{

constexpr uint16_t kNoAnswerYet = 0x6400;

} // namespace

NewerKey::NewerKey(const Settings &settings, FaultPlan &faults, PowerSupply &power,
                   std::function<void()> pullOut)
    : m_bulkTransfers(settings.bulkTransfers),
      m_firmware(settings.firmware, power),
      m_channel(faults, {[this](const uint8_t *command, size_t length) {
                             return m_firmware.Answer(command, length);
                         },
                         [this] { m_firmware.PowerUp(); }, std::move(pullOut)})
{
}

void NewerKey::PowerUp()
{
    std::lock_guard lock(m_mutex);
    m_firmware.PowerUp();
    m_channel.Forget();
}

bool NewerKey::Plant(const std::string &folder, const std::string &name, const Bytes &data)
{
    std::lock_guard lock(m_mutex);
    return m_firmware.Files().Plant(folder, name, data);
}

ScsiAnswer NewerKey::Execute(const ScsiCommand &command)
{
    std::lock_guard lock(m_mutex);
    const uint8_t *block = command.block;
    if (block[0] == kTestUnitReady)
        return {};
    if (block[0] == kInquiry)
        return Reply(command, InquiryReply(0, std::string(key_wire::kInquiryVendor) +
                                                  key_wire::kInquiryProduct + "1.00"));
    if (command.blockLength != key_wire::kBlockLength || !command.data)
        return RefusedCommand();
    if (block[0] == key_wire::kBulk && m_bulkTransfers)
        return MoveInBulk(command);
    if (block[0] != key_wire::kExchange ||
        read_be32(block + key_wire::kExchangeLengthAt) != command.length)
        return RefusedCommand();

    if (block[1] == key_wire::kSend && command.toDevice) {
        ScsiAnswer done;
        done.duration = m_channel.Send(command.data, command.length);
        done.moved = command.length;
        return done;
    }
    if (block[1] == key_wire::kFetch && !command.toDevice) {
        std::optional<Bytes> answer = m_channel.Fetch();
        if (!answer)
            return LostAnswer();
        if (answer->empty())
            AppendStatus(*answer, kNoAnswerYet);
        return Reply(command, *answer);
    }
    return RefusedCommand();
}

ScsiAnswer NewerKey::MoveInBulk(const ScsiCommand &command)
{
    const uint8_t *block = command.block;
    const uint8_t operation = block[1];
    const uint32_t file = read_be32(block + key_wire::kBulkHandleAt);
    const uint32_t position = read_be32(block + key_wire::kBulkPositionAt);
    const bool writes = operation == key_wire::kBulkWrite;
    if (read_be32(block + key_wire::kBulkLengthAt) != command.length ||
        command.length > key_wire::kLargestTransfer || writes != command.toDevice ||
        (!writes && operation != key_wire::kBulkRead))
        return RefusedCommand();

    const FaultPlan::Verdict fault = m_channel.Meet(key_wire::kBulk << 8 | operation);
    if (fault.reboot || fault.status)
        return RefusedCommand();
    if (file == 0 && !writes) // asks whether there are bulk transfers
        return Reply(command, Bytes(command.length));
    HiddenArea &files = m_firmware.Files();
    const std::optional<size_t> moved =
        writes ? files.Write(file, position, command.data, command.length)
               : files.Read(file, position, command.data, command.length);
    if (fault.unplug)
        m_channel.PullOut();
    if (!moved)
        return RefusedCommand();
    ScsiAnswer done = fault.loseAnswer ? LostAnswer() : ScsiAnswer();
    done.duration = fault.delay;
    done.moved = fault.loseAnswer ? 0 : *moved;
    return done;
}
