#include "didu/testkit/older/older_key.h"

#include "didu/testkit/machine/scsi_replies.h"

#include <algorithm>

namespace
{

constexpr uint8_t kHiddenAreaRight = 1; // a bit of the state
constexpr char kFirstPin[] = "12345678";
constexpr uint8_t kTries = 10;

constexpr uint8_t kExchange = 0xFF;
constexpr uint8_t kSend = 0x02, kFetch = 0x03;
constexpr uint8_t kWriteSectors = 0x07, kReadSectors = 0x08, kMoveBlocks = 0x10;
constexpr uint8_t kReadBlocks = 0x28, kWriteBlocks = 0x2A;
constexpr size_t kLongFrame = 4096, kShortFrame = 250;
constexpr size_t kSectorsInBlock = 8;

uint32_t Number(const uint8_t *bytes, size_t length)
{
    uint32_t number = 0;
    for (size_t i = 0; i < length; ++i)
        number = number << 8 | bytes[i];
    return number;
}

Bytes NumberBytes(uint32_t number)
{
    return {static_cast<uint8_t>(number >> 24), static_cast<uint8_t>(number >> 16),
            static_cast<uint8_t>(number >> 8), static_cast<uint8_t>(number)};
}

} // namespace

OlderKey::OlderKey(const Settings &settings, FaultPlan &faults, PowerSupply &power,
                   std::function<void()> pullOut)
    : m_settings(settings),
      m_flash(settings.flash, settings.sectors, settings.sectorsInPage, power),
      m_login(m_random),
      m_channel(faults,
                {[this](const uint8_t *command, size_t length) { return Answer(command, length); },
                 [this] { Restart(); }, std::move(pullOut)})
{
    CardLogin::Pin pin;
    pin.text = kFirstPin;
    pin.most = pin.left = kTries;
    pin.grants = kHiddenAreaRight;
    m_login.Set(CardLogin::kHiddenArea, pin);
    if (settings.cardSystem)
        m_cardSystem = settings.cardSystem({m_login, m_random, power});
}

void OlderKey::Restart()
{
    m_login.PowerUp();
    if (m_cardSystem)
        m_cardSystem->PowerUp();
}

void OlderKey::PowerUp()
{
    std::lock_guard lock(m_mutex);
    Restart();
    m_channel.Forget();
}

std::chrono::milliseconds OlderKey::Send(const uint8_t *command, size_t length)
{
    std::lock_guard lock(m_mutex);
    return m_channel.Send(command, length);
}

std::optional<Bytes> OlderKey::Fetch()
{
    std::lock_guard lock(m_mutex);
    return m_channel.Fetch();
}

ScsiAnswer OlderKey::Execute(const ScsiCommand &command)
{
    std::lock_guard lock(m_mutex);
    const uint8_t *block = command.block;
    if (block[0] == kTestUnitReady)
        return {};
    if (block[0] == kInquiry) {
        std::string text = "DUDAZI  " + m_settings.kind + (m_settings.shortFrames ? "B" : "A");
        text.resize(27, ' ');
        return Reply(command, InquiryReply(5, text + "012"[m_settings.type - 1])); // a CD drive
    }
    if (block[0] != kExchange || !command.data)
        return RefusedCommand();
    if (block[1] == kSend && command.toDevice)
        return TakeCommand(command);
    if (block[1] == kFetch && !command.toDevice)
        return GiveAnswer(command);
    return MoveSectors(command);
}

// Padding is 1 to 4 bytes, each of which tells their number.
size_t OlderKey::UnpaddedLength(const uint8_t *command, size_t length)
{
    const size_t padding = length > 0 ? command[length - 1] : 0;
    const bool isPadded = padding >= 1 && padding <= 4 && length % 4 == 0 && padding < length &&
                          std::all_of(command + length - padding, command + length,
                                      [&](uint8_t byte) { return byte == padding; });
    return isPadded ? length - padding : 0;
}

ScsiAnswer OlderKey::TakeCommand(const ScsiCommand &command)
{
    const size_t length =
        m_settings.shortFrames ? command.length : UnpaddedLength(command.data, command.length);
    if (length == 0)
        return RefusedCommand();
    ScsiAnswer done;
    done.moved = command.length;
    done.duration = m_channel.Send(command.data, length);
    return done;
}

Bytes OlderKey::LongFrame(const Bytes &answer, int type)
{
    const size_t padding = 4 - answer.size() % 4, length = answer.size() + padding;
    const size_t header = type == 1 ? 4 : 8;
    Bytes frame(header);
    frame[header - 2] = static_cast<uint8_t>(length >> 8);
    frame[header - 1] = static_cast<uint8_t>(length);
    Append(frame, answer);
    frame.insert(frame.end(), padding, static_cast<uint8_t>(padding));
    return frame;
}

ScsiAnswer OlderKey::GiveAnswer(const ScsiCommand &command)
{
    std::optional<Bytes> answer = m_channel.Fetch();
    if (!answer)
        return LostAnswer();
    Bytes frame;
    if (m_settings.shortFrames) {
        if (answer->size() > kShortFrame)
            *answer = {0x67, 0x00};
        frame.push_back(static_cast<uint8_t>(answer->size()));
        Append(frame, *answer);
    } else if (!answer->empty()) {
        frame = LongFrame(*answer, m_settings.type);
    }
    frame.resize(kLongFrame);
    return Reply(command, frame);
}

ScsiAnswer OlderKey::MoveSectors(const ScsiCommand &command)
{
    const uint8_t *block = command.block;
    uint64_t sector = 0;
    size_t length = 0;
    bool writes = false;
    if (m_settings.type == 3 && (block[1] == kReadSectors || block[1] == kWriteSectors)) {
        writes = block[1] == kWriteSectors;
        sector = Number(block + 2, 4);
        length = Number(block + 7, 2) * Flash::kSector;
    } else if (m_settings.type != 3 && block[1] == kMoveBlocks &&
               (block[2] == kReadBlocks || block[2] == kWriteBlocks)) {
        writes = block[2] == kWriteBlocks;
        sector = uint64_t(Number(block + 3, 4)) * kSectorsInBlock;
        length = Number(block + 7, 2) * kSectorsInBlock * Flash::kSector;
    } else {
        return RefusedCommand();
    }
    if (command.blockLength < 9 || length != command.length || writes != command.toDevice)
        return RefusedCommand();

    const FaultPlan::Verdict fault =
        m_channel.Meet(kExchange << 8 | (writes ? kWriteSectors : kReadSectors));
    const bool allowed = (m_login.State() & kHiddenAreaRight) != 0;
    if (fault.reboot || fault.status || !allowed)
        return RefusedCommand();
    const bool moved = writes ? m_flash.Write(sector, command.data, length)
                              : m_flash.Read(sector, command.data, length);
    if (fault.unplug)
        m_channel.PullOut();
    if (!moved)
        return RefusedCommand();
    ScsiAnswer done = fault.loseAnswer ? LostAnswer() : ScsiAnswer();
    done.duration = fault.delay;
    done.moved = fault.loseAnswer ? 0 : length;
    return done;
}

Bytes OlderKey::Answer(const uint8_t *command, size_t length)
{
    Bytes answer;
    uint16_t status = kDone;
    try {
        const CardCommand parsed = CardCommand::From(command, length);
        std::optional<Bytes> data;
        if (m_cardSystem)
            data = m_cardSystem->Answer(parsed);
        if (!data)
            data = AnswerOwn(parsed);
        if (!data)
            throw Refusal{0x6D00};
        answer = *data;
    } catch (const Refusal &refusal) {
        answer = refusal.data;
        status = refusal.status;
    }
    AppendStatus(answer, status);
    return answer;
}

// Its length, the vendor, and the custom serial number from byte 9 on.
Bytes OlderKey::IdentityRecord() const
{
    Bytes record = {32};
    Append(record, std::string("ZENTRO"));
    record.resize(9);
    Append(record, m_settings.customSerial.substr(0, 24));
    record.resize(33);
    return record;
}

std::optional<Bytes> OlderKey::AnswerOwn(const CardCommand &command)
{
    CardData data(command.data);
    switch (command.Head()) {
    case 0x80E20500: // who is logged in
        return Bytes{0, m_login.State()};
    case 0x80E20600:
        data.Short(); // the application: there is one
        m_login.LogOut(CardLogin::kHiddenArea);
        return Bytes();
    case 0x80E20700:
        return m_settings.serial;
    case 0x80E20800:
        return IdentityRecord();
    case 0x80E20C01: { // size of the hidden area
        Bytes answer = NumberBytes(m_flash.Sectors());
        answer.push_back(static_cast<uint8_t>(2 * m_flash.SectorsInPage()));
        answer.push_back(0);
        return answer;
    }
    case 0x80E20D00: // sizes of its disks, the last of them secure, and of the hidden area
        return Join(
            {Bytes(8), NumberBytes(m_settings.secureSectors), NumberBytes(m_flash.Sectors())});
    case 0x80E80500: // a key for the hidden area; its contents stay readable here
        m_login.Check(kHiddenAreaRight);
        data.Take(16);
        return Bytes();
    case 0x00840000:
        return m_login.Challenge(command.length);
    case 0x00200201:
        data.Short();
        m_login.VerifyProof(command.p2, data.Rest());
        return Bytes();
    case 0x805E0201: {
        data.Short();
        const Bytes proof = data.Take(data.Byte());
        m_login.Change(command.p2, proof, data.Take(data.Byte()));
        return Bytes();
    }
    }
    return std::nullopt;
}
