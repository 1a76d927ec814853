#include "didu/testkit/newer/newer_firmware.h"

#include "didu/testkit/crypto/ciphers.h"
#include "didu/testkit/newer/status_words.h"

namespace
{

constexpr char kManufacturer[] = "Simulated";
constexpr char kFirmwareVersion[] = {1, 0, 0, 0, 0, 0, 0, 0};
constexpr size_t kNonceLength = 8;
constexpr uint32_t kTotalSpace = 256 * 1024;
constexpr uint32_t kSm4Algorithms = 0x401 | 0x402 | 0x410;
constexpr uint32_t kSm2Algorithms = 0x00020100 | 0x00020200 | 0x00020400;
constexpr uint32_t kDigestAlgorithms = 1 | 4; // SM3, SHA-256
constexpr uint32_t kAuthenticationAlgorithm = 0x401;
constexpr char kDeviceKey[] = "1234567812345678"; // for device authentication

Bytes Padded(const std::string &text, size_t length)
{
    Bytes field(text.begin(), text.end());
    field.resize(length);
    return field;
}

// Finds the data of a short or an extended APDU.
Payload DataOf(const uint8_t *command, size_t length)
{
    const uint8_t *data = command + 4;
    const size_t left = length - 4;
    if (left <= 1 || (left == 3 && data[0] == 0)) // nothing, or the expected length alone
        return {data, 0};
    const bool extended = data[0] == 0;
    const size_t header = extended ? 3 : 1;
    const size_t announced = extended && left >= 3 ? data[1] * 256u + data[2] : data[0];
    const size_t expected = left - std::min(left, header + announced);
    if (left < header + announced || expected > (extended ? 2 : 1))
        throw Refusal{0x6700};
    return {data + header, announced};
}

} // namespace

NewerFirmware::NewerFirmware(const Settings &settings, PowerSupply &power)
    : m_settings(settings),
      m_power(power),
      m_hiddenArea(settings.hiddenAreaInKiB, power),
      m_label("Simulated key")
{
    PowerUp();
}

void NewerFirmware::PowerUp()
{
    m_nonce = m_random.Take(kNonceLength);
    m_challenge.clear();
    m_current.clear();
    m_loggedIn = 0;
    m_opened.clear();
    m_hiddenArea.LogOut();
}

const std::map<uint16_t, NewerFirmware::Handler> &NewerFirmware::Handlers()
{
    using Firmware = NewerFirmware;
    static const std::map<uint16_t, Handler> handlers = {
        {0x0002, &Firmware::Connect},
        {0x0003, &Firmware::Nothing}, // others may be connected, too
        {0x0005, &Firmware::SetLabel},
        {0x0006, &Firmware::DeviceInformation},
        {0x0009, &Firmware::RawExchange},
        {0x000B, &Firmware::Authenticate},
        {0x0010, &Firmware::GiveRandom},
        {0x0100, &Firmware::CreateApplication},
        {0x0101, &Firmware::ListApplications},
        {0x0102, &Firmware::DeleteApplication},
        {0x0103, &Firmware::OpenApplication},
        {0x0104, &Firmware::CloseApplication},
        {0x0110, &Firmware::CreateContainer},
        {0x0111, &Firmware::DeleteContainer},
        {0x0112, &Firmware::ListContainers},
        {0x0113, &Firmware::OpenContainer},
        {0x0114, &Firmware::CloseContainer},
        {0x0115, &Firmware::ContainerType},
        {0x0120, &Firmware::ImportCertificate},
        {0x0121, &Firmware::ExportCertificate},
        {0x0122, &Firmware::ExportPublicKey},
        {0x0200, &Firmware::VerifyPin},
        {0x0201, &Firmware::ChangePin},
        {0x0202, &Firmware::PinInformation},
        {0x0203, &Firmware::UnblockPin},
        {0x0204, &Firmware::LogOut},
        {0x0300, &Firmware::GenerateKeyPair},
        {0x0301, &Firmware::ImportKeyPair},
        {0x0302, &Firmware::Sign},
        {0x0303, &Firmware::Verify},
        {0x0304, &Firmware::ExportSessionKey},
        {0x0305, &Firmware::EncryptWithGivenKey},
        {0x0306, &Firmware::DecryptWithGivenKey},
        {0x0307, &Firmware::SignWithGivenKey},
        {0x034A, &Firmware::ImportSessionKey},
        {0x03F0, &Firmware::Nothing}, // numbers last until the next power-up
        {0x0440, &Firmware::CreateFile},
        {0x0441, &Firmware::DeleteFile},
        {0x0442, &Firmware::ListFiles},
        {0x0443, &Firmware::FileInformation},
        {0x0444, &Firmware::ReadFile},
        {0x0445, &Firmware::WriteFile},
    };
    return handlers;
}

Bytes NewerFirmware::Answer(const uint8_t *command, size_t length)
{
    Bytes answer;
    uint16_t status = kDone;
    try {
        if (length < 4)
            throw Refusal{0x6700};
        if (command[0] != 0x80)
            throw Refusal{0x6E00};
        const uint16_t code = static_cast<uint16_t>(command[1] << 8 | command[2]);
        Payload payload = DataOf(command, length);
        const auto found = Handlers().find(code);
        if (found != Handlers().end())
            answer = (this->*found->second)(payload);
        else if (code >= 0x0700 && code <= 0x0742)
            answer = m_hiddenArea.Execute(code, payload);
        else if (code == 0x0750)
            answer.assign(std::begin(kFirmwareVersion), std::end(kFirmwareVersion));
        else if (code == 0x0751)
            answer = Padded("SIMULATED FLASH", 16);
        else if (code == 0x0752) {
            answer.push_back(static_cast<uint8_t>(m_settings.serial.size()));
            Append(answer, m_settings.serial);
        } else
            throw Refusal{0x6D00};
    } catch (const Refusal &refusal) {
        answer = refusal.data;
        status = refusal.status;
    }
    AppendStatus(answer, status);
    return answer;
}

Bytes NewerFirmware::Connect(Payload &)
{
    return m_nonce;
}

Bytes NewerFirmware::Nothing(Payload &)
{
    return {};
}

Bytes NewerFirmware::SetLabel(Payload &payload)
{
    const std::string label = payload.LongText();
    if (label.size() > 32)
        throw Refusal{skf_status::kBadNameLength};
    m_label = label;
    return {};
}

Bytes NewerFirmware::DeviceInformation(Payload &)
{
    Bytes answer = {1, 0}; // of the structure
    Append(answer, Padded(kManufacturer, 64));
    Append(answer, Padded(kManufacturer, 64));
    Append(answer, Padded(m_label, 32));
    Append(answer, Padded(m_settings.serial, 32));
    Append(answer, Bytes{1, 0, 1, 0}); // hardware, firmware
    for (const uint32_t number : {kSm4Algorithms, kSm2Algorithms, kDigestAlgorithms,
                                  kAuthenticationAlgorithm, kTotalSpace, kTotalSpace, 4096u, 4096u})
        AppendNumber(answer, number);
    answer.resize(294);
    return answer;
}

// The command within is answered with its own status word.
Bytes NewerFirmware::RawExchange(Payload &payload)
{
    if (m_inRawExchange)
        throw Refusal{0x6D00};
    m_inRawExchange = true;
    const Bytes command = payload.Rest();
    const Bytes answer = Answer(command.data(), command.size());
    m_inRawExchange = false;
    return answer;
}

// As GM/T 0016 has it: the last random number, filled up with zeros, under the device key.
Bytes NewerFirmware::Authenticate(Payload &payload)
{
    Bytes block = std::move(m_challenge);
    m_challenge.clear();
    if (block.size() < 8)
        throw Refusal{skf_status::kFailed};
    block.resize(16);
    const Bytes key(kDeviceKey, kDeviceKey + 16);
    if (payload.Rest() != ciphers::Encrypt("SM4-ECB", key, {}, block))
        throw Refusal{skf_status::kFailed};
    return {};
}

Bytes NewerFirmware::GiveRandom(Payload &payload)
{
    const uint32_t length = payload.Number();
    if (length == 0 || length > 256)
        throw Refusal{skf_status::kBadDataLength};
    m_challenge = m_random.Take(length);
    return m_challenge;
}
