#include "didu/testkit/older/usb_functions.h"

#include <algorithm>
#include <cerrno>
#include <cstring>

namespace
{

using Clock = std::chrono::steady_clock;

uint32_t LittleEndian(const uint8_t *bytes, size_t length)
{
    uint32_t number = 0;
    while (length-- > 0)
        number = number << 8 | bytes[length];
    return number;
}

// ---- Bulk-only mass storage: command wrapper, data phase, status wrapper ----

class BulkOnly : public UsbFunction
{
public:
    explicit BulkOnly(std::shared_ptr<OlderKey> key) : m_key(std::move(key)) {}

    void Reset() override { m_phase = Phase::Command; }

    int TakeBulk(const Bytes &data) override
    {
        if (m_phase == Phase::DataOut) {
            m_data = data;
            Execute();
            return 0;
        }
        if (m_phase != Phase::Command || data.size() != kCommandWrapper ||
            memcmp(data.data(), "USBC", 4) != 0 || data[14] == 0 || data[14] > 16)
            return -EPIPE;
        m_wrapper = data;
        m_data.assign(LittleEndian(&data[8], 4), 0);
        const bool toHost = data[12] & 0x80;
        if (toHost || m_data.empty())
            Execute();
        else
            m_phase = Phase::DataOut;
        return 0;
    }

    Answer GiveBulk(size_t) override
    {
        Answer answer;
        answer.duration = m_duration;
        m_duration = {};
        if (m_phase == Phase::DataIn) {
            answer.data = m_data;
            m_phase = Phase::Status;
        } else if (m_phase == Phase::Status) {
            answer.data.resize(kStatusWrapper);
            memcpy(answer.data.data(), "USBS", 4);
            std::copy_n(&m_wrapper[4], 4, &answer.data[4]); // its tag
            answer.data[12] = m_failed;
            m_phase = Phase::Command;
        } else {
            answer.error = -EAGAIN;
        }
        return answer;
    }

    Answer Control(const Bytes &, const Bytes &) override { return {-EPIPE, {}, {}}; }

private:
    static constexpr size_t kCommandWrapper = 31, kStatusWrapper = 13;
    enum class Phase
    {
        Command,
        DataOut,
        DataIn,
        Status
    };

    void Execute()
    {
        Bytes block(&m_wrapper[15], &m_wrapper[15] + m_wrapper[14]);
        block.resize(ScsiCommand::kBlock);
        ScsiCommand command;
        command.block = block.data();
        command.blockLength = block.size();
        command.data = m_data.data();
        command.length = m_data.size();
        command.toDevice = !(m_wrapper[12] & 0x80);
        const ScsiAnswer answer = m_key->Execute(command);
        m_failed = answer.status || answer.hostStatus;
        m_duration = answer.duration;
        m_data.resize(std::min(m_data.size(), answer.moved));
        m_phase = command.toDevice ? Phase::Status : Phase::DataIn; // empty when it failed
    }

    const std::shared_ptr<OlderKey> m_key;
    Phase m_phase = Phase::Command;
    Bytes m_wrapper, m_data;
    bool m_failed = false;
    std::chrono::milliseconds m_duration{0};
};

// ---- HID: one feature report takes the command, another gives the answer ----

class Hid : public UsbFunction
{
public:
    explicit Hid(std::shared_ptr<OlderKey> key) : m_key(std::move(key)) {}

    void Reset() override {}
    int TakeBulk(const Bytes &) override { return -EPIPE; }
    Answer GiveBulk(size_t) override { return {-EPIPE, {}, {}}; }

    Answer Control(const Bytes &setup, const Bytes &data) override
    {
        const bool isFeature = setup[3] == 3;
        if (setup[0] == 0x21 && setup[1] == 9 && isFeature)
            return {Take(setup[2], data), {}, {}};
        if (setup[0] == 0xA1 && setup[1] == 1 && isFeature && setup[2] == kAnswerReport)
            return {0, Give(), {}};
        return {-EPIPE, {}, {}};
    }

private:
    static constexpr uint8_t kAnswerReport = 0x32;

    // Reports come in sizes of their own; 0 for a number that none has.
    static size_t SizeOf(uint8_t report)
    {
        if (report >= 1 && report <= 32)
            return report * 8u;
        if (report <= 48)
            return report == 0 ? 0 : 256u + (report - 32u) * 16u;
        return report == 0x31 ? 1024 : report == 0x32 ? 2048 : 0;
    }

    int Take(uint8_t report, const Bytes &data)
    {
        if (data.size() < 4 || data.size() != SizeOf(report) || data[0] != report)
            return -EPIPE;
        const size_t length = data[2] * 256u + data[3];
        if (length + 4 > data.size())
            return -EPIPE;
        m_readyAt = Clock::now() + m_key->Send(&data[4], length);
        return 0;
    }

    Bytes Give()
    {
        if (Clock::now() < m_readyAt)
            return {kAnswerReport, 0, 0, 0};
        const std::optional<Bytes> answer = m_key->Fetch();
        if (!answer || answer->empty())
            return {0x60, 0, 0, 0};
        Bytes frame = OlderKey::LongFrame(*answer, 1);
        frame[0] = kAnswerReport;
        return frame;
    }

    const std::shared_ptr<OlderKey> m_key;
    Clock::time_point m_readyAt{};
};

// ---- CCID: a card reader's messages, each answered under its own number ----

class Ccid : public UsbFunction
{
public:
    explicit Ccid(std::shared_ptr<OlderKey> key) : m_key(std::move(key)) {}

    void Reset() override { m_answer.reset(); }

    int TakeBulk(const Bytes &data) override
    {
        if (data.size() < kHeader || data.size() != kHeader + LittleEndian(&data[1], 4))
            return -EPIPE;
        m_duration = {};
        switch (data[0]) {
        case 0x6F: // a command for the card
            m_duration = m_key->Send(&data[kHeader], data.size() - kHeader);
            m_answer = Message(0x80, data[6], m_key->Fetch().value_or(Bytes()));
            break;
        case 0x62: // power
            m_answer = Message(0x80, data[6], {0x3B, 0x00});
            break;
        case 0x6C: // parameters
            m_answer = Message(0x82, data[6], {0x11, 0x00, 0x00, 0x0A, 0x00});
            break;
        case 0x63:
            m_answer = Message(0x81, data[6], {});
            break;
        default:
            return -EPIPE;
        }
        return 0;
    }

    Answer GiveBulk(size_t) override
    {
        Answer answer;
        if (!m_answer) {
            answer.error = -EAGAIN;
            return answer;
        }
        answer.data.swap(*m_answer);
        m_answer.reset();
        answer.duration = m_duration;
        return answer;
    }

    Answer Control(const Bytes &, const Bytes &) override { return {-EPIPE, {}, {}}; }

private:
    static constexpr size_t kHeader = 10;

    static Bytes Message(uint8_t type, uint8_t number, const Bytes &data)
    {
        Bytes message = {type, static_cast<uint8_t>(data.size()),
                         static_cast<uint8_t>(data.size() >> 8)};
        message.resize(kHeader);
        message[6] = number;
        Append(message, data);
        return message;
    }

    const std::shared_ptr<OlderKey> m_key;
    std::optional<Bytes> m_answer;
    std::chrono::milliseconds m_duration{0};
};

} // namespace

std::shared_ptr<UsbFunction> MakeUsbFunction(UsbKind kind, std::shared_ptr<OlderKey> key)
{
    switch (kind) {
    case UsbKind::BulkOnly:
        return std::make_shared<BulkOnly>(std::move(key));
    case UsbKind::Hid:
        return std::make_shared<Hid>(std::move(key));
    case UsbKind::Ccid:
        return std::make_shared<Ccid>(std::move(key));
    }
    return nullptr;
}

void DescribeUsbKey(UsbKind kind, UsbIdentity &identity)
{
    struct Interface
    {
        const char *pid, *classId, *id;
        uint8_t product, number, subclass, protocol;
    };
    static const Interface interfaces[] = {
        {"4458", "08", "ic08isc06ip50", 0x58, 0x08, 0x06, 0x50},
        {"4459", "03", "ic03isc00ip00", 0x59, 0x03, 0x00, 0x00},
        {"445a", "0b", "ic0Bisc00ip00", 0x5A, 0x0B, 0x00, 0x00},
    };
    const Interface &interface = interfaces[static_cast<int>(kind)];
    identity.vid = "3a59";
    identity.pid = interface.pid;
    identity.interfaceClass = interface.classId;
    identity.interfaceId = interface.id;
    identity.driver = "usbfs";

    const bool isHid = kind == UsbKind::Hid;
    const uint8_t endpoints = isHid ? 1 : 2, transfer = isHid ? 3 : 2; // interrupt, bulk
    Bytes bytes = {18, 1, 0, 2, 0, 0, 0, 64, 0x59, 0x3A, interface.product, 0x44, 0, 1, 1, 2, 3, 1};
    const uint8_t length = static_cast<uint8_t>(9 + 9 + 7 * endpoints);
    Append(bytes, Bytes{9, 2, length, 0, 1, 1, 0, 0x80, 50});
    Append(bytes, Bytes{9, 4, 0, 0, endpoints, interface.number, interface.subclass,
                        interface.protocol, 0});
    Append(bytes, Bytes{7, 5, 0x81, transfer, 0, 2, 1});
    if (!isHid)
        Append(bytes, Bytes{7, 5, 0x02, transfer, 0, 2, 1});
    identity.descriptors.assign(bytes.begin(), bytes.end());
}
