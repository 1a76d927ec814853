#include "didu/testkit/older/card/simulated_card_system.h"

#include "didu/testkit/crypto/ciphers.h"
#include "didu/testkit/older/shared_secrets.h"

#include <algorithm>

namespace
{

constexpr uint16_t kNotFound = 0x6A82;
constexpr uint16_t kExists = 0x6A89;
constexpr uint16_t kNoRoom = 0x6A84;
constexpr uint16_t kWrongData = 0x6A80;
constexpr uint16_t kWrongLength = 0x6700;
constexpr uint16_t kNotAllowed = 0x6982;
constexpr uint16_t kNotNow = 0x6985;

constexpr size_t kMostApplications = 3;
constexpr size_t kLongestName = 64;
constexpr size_t kLabel = 32;
constexpr uint8_t kWriteFile = 0xD6;
constexpr uint8_t kLastClearVersion = 34;
constexpr uint8_t kDeviceRight = 0x10; // for whoever knows the device key
constexpr size_t kRecordHeader = 8;

constexpr char kVectorChip[] = "BHZ-S03";

bool HasPrefix(const std::string &text, const std::string &prefix)
{
    return text.compare(0, prefix.size(), prefix) == 0;
}

// What each kind of chip takes at once, by the beginning of its name.
SimulatedCardSystem::Limits LimitsOf(const std::string &chip)
{
    static const std::pair<std::string, SimulatedCardSystem::Limits> chips[] = {
        {"HS08K", {1024, 960}},
        {"BHZ-S03", {4092, 960}},
        {"Core3310", {4084, 4032}},
        {"CIU98320", {2040, 2000}},
    };
    for (const auto &[prefix, limits] : chips)
        if (HasPrefix(chip, prefix))
            return limits;
    return {2048, 2000};
}

Bytes NumberBytes(size_t number)
{
    return {static_cast<uint8_t>(number >> 24), static_cast<uint8_t>(number >> 16),
            static_cast<uint8_t>(number >> 8), static_cast<uint8_t>(number)};
}

std::string ToText(const Bytes &bytes)
{
    return {bytes.begin(), bytes.end()};
}

// These two say less than they send.
bool AnnouncesItsLengthOtherwise(const CardCommand &command)
{
    return command.instruction == 0x56 || command.Head() == 0x80B50000;
}

} // namespace

SimulatedCardSystem::SimulatedCardSystem(const Settings &settings, const Chip &chip)
    : m_settings(settings),
      m_chip(chip),
      m_limits(LimitsOf(settings.chip)),
      m_files(chip.login, chip.power),
      m_sessions(m_files, chip.random, HasPrefix(settings.chip, kVectorChip)),
      m_rawArea(chip.power),
      m_keys(m_files, m_sessions, chip.random),
      m_sm9(m_files, m_sessions, chip.random)
{
    if (settings.formatted) {
        m_files.MakeFolder(CardFiles::kMasterFile);
        m_deviceKey = ExampleSecrets().deviceKey;
        m_label = "MY_TOKEN";
    }
}

void SimulatedCardSystem::PowerUp()
{
    m_files.PowerUp();
    m_sessions.PowerUp();
}

std::optional<Bytes> SimulatedCardSystem::Answer(const CardCommand &command)
{
    const bool writes = command.instruction == kWriteFile;
    if (command.total > m_limits.command || (writes && command.data.size() > m_limits.write))
        throw Refusal{kWrongLength};
    if (!command.data.empty() && command.data.size() != command.length &&
        !AnnouncesItsLengthOtherwise(command))
        throw Refusal{kWrongLength};
    std::optional<Bytes> answer = AnswerDevice(command);
    if (!answer)
        answer = AnswerPin(command);
    if (!answer)
        answer = AnswerApplication(command);
    if (!answer)
        answer = m_files.Answer(command);
    if (!m_files.HasFolder(CardFiles::kMasterFile))
        m_deviceKey.clear(); // it lies there
    if (!answer)
        answer = m_sessions.Answer(command);
    if (!answer)
        answer = m_keys.Answer(command);
    if (!answer)
        answer = m_rawArea.Answer(command);
    return answer ? answer : m_sm9.Answer(command);
}

std::optional<Bytes> SimulatedCardSystem::AnswerDevice(const CardCommand &command)
{
    switch (command.Head()) {
    case 0x80E20000:
        return Bytes(m_settings.chip.begin(), m_settings.chip.end());
    case 0x80E20100:
        return Bytes{0, m_settings.version};
    case 0x80E20300:
        return NumberBytes(CardFiles::kSpace);
    case 0x80E20400:
        return NumberBytes(m_files.FreeSpace());
    case 0x80E20901: // after a failed authentication
        return Bytes();
    case 0x80E20A00: {
        Bytes label(m_label.begin(), m_label.end());
        label.resize(kLabel);
        return label;
    }
    case 0x80E80300:
        m_label.assign(command.data.begin(),
                       std::find(command.data.begin(), command.data.end(), 0));
        return Bytes();
    case 0x80440000: // activation
        return Bytes();
    }
    return std::nullopt;
}

std::optional<Bytes> SimulatedCardSystem::AnswerPin(const CardCommand &command)
{
    const bool secured = m_settings.version > kLastClearVersion;
    const auto needs = [&](bool form) {
        if (form != secured)
            throw Refusal{kNotNow};
    };
    CardData data(command.data);
    switch (command.Head() & 0xFFFFFF00) {
    case 0x00200000: // in the clear
        data.Short();
        m_chip.login.VerifyText(command.p2, ToText(data.Rest()));
        return Bytes();
    case 0x00200100:
        return Tries(command.p2);
    case 0x00200200:
        data.Short();
        m_chip.login.VerifyProof(command.p2, data.Rest());
        return Bytes();
    case 0x00208200: { // the security officer is who administers the application
        const auto application = m_applications.find(data.Short());
        if (application == m_applications.end())
            throw Refusal{kNotFound};
        m_chip.login.VerifyProof(application->second.administratorPin, data.Rest());
        return Bytes();
    }
    case 0x805E0000: { // both in the clear
        data.Short();
        const Bytes old = data.Take(data.Byte()), changed = data.Take(data.Byte());
        if (changed.empty())
            throw Refusal{kWrongData};
        m_chip.login.VerifyText(command.p2, ToText(old));
        CardLogin::Pin &pin = m_chip.login.At(command.p2);
        pin.text = ToText(changed);
        pin.changed = true;
        return Bytes();
    }
    case 0x805E0200: {
        data.Short();
        const Bytes proof = data.Take(data.Byte());
        m_chip.login.Change(command.p2, proof, data.Take(data.Byte()));
        return Bytes();
    }
    case 0x00D40000:
        needs(false);
        return WritePin(command.data, false), Bytes();
    case 0x04D44000:
        needs(true);
        return WritePin(m_chip.login.OpenSecured(ExampleSecrets().pinTransportKey, command.data),
                        false),
               Bytes();
    case 0x80D40000:
        needs(false);
        return WriteKey(command.data), Bytes();
    case 0x84D40000:
        needs(true);
        return WriteKey(m_chip.login.OpenSecured(ExampleSecrets().keyTransportKey, command.data)),
               Bytes();
    case 0x00820000:
        return Authenticate(command), Bytes();
    }
    return std::nullopt;
}

Bytes SimulatedCardSystem::Tries(uint8_t number)
{
    const CardLogin::Pin &pin = m_chip.login.At(number);
    return {static_cast<uint8_t>(pin.most << 4 | pin.left),
            static_cast<uint8_t>(pin.changed ? 0x80 : 0)};
}

// The header: the PIN's number, 0x80, three rights, tries, a flag, its length. The text follows,
// and whatever comes after it is the application. The last right is what a new PIN gives.
void SimulatedCardSystem::WritePin(const Bytes &record, bool isFirst)
{
    CardData data(record);
    const Bytes header = data.Take(kRecordHeader), text = data.Take(header[7]);
    const uint8_t number = header[0];
    for (const auto &[id, application] : m_applications)
        if (!isFirst && (application.userPin == number || application.administratorPin == number) &&
            !m_chip.login.IsLoggedIn(application.administratorPin))
            throw Refusal{kNotAllowed};
    CardLogin::Pin pin;
    pin.text = ToText(text);
    pin.most = pin.left = header[5] & 0x0F;
    pin.grants = isFirst || !m_chip.login.Has(number) ? header[4] : m_chip.login.At(number).grants;
    pin.changed = !isFirst;
    if (pin.most == 0 || text.empty())
        throw Refusal{kWrongData};
    if (m_chip.power.TakePage())
        m_chip.login.Set(number, pin);
}

// Only the device key is kept: the first one by anybody, another by whoever knew the old one.
void SimulatedCardSystem::WriteKey(const Bytes &record)
{
    CardData data(record);
    const Bytes header = data.Take(kRecordHeader);
    const Bytes key = data.Take(header[7]);
    if (header[0] != 1 || key.size() != 16)
        throw Refusal{kWrongData};
    if (!m_deviceKey.empty() && !m_chip.login.IsLoggedIn(CardLogin::kDevice))
        throw Refusal{kNotAllowed};
    if (m_chip.power.TakePage())
        m_deviceKey = key;
}

// The last random number, filled up with zeros, under the device key.
void SimulatedCardSystem::Authenticate(const CardCommand &command)
{
    if (command.p2 != 1 || m_deviceKey.empty())
        throw Refusal{kNotFound};
    Bytes block = m_chip.login.TakeChallenge();
    if (block.size() < 8 || block.size() > 16)
        throw Refusal{kNotAllowed};
    block.resize(16);
    if (command.data != ciphers::Encrypt("SM4-ECB", m_deviceKey, {}, block))
        throw Refusal{kNotAllowed};
    m_chip.login.Grant(CardLogin::kDevice, kDeviceRight);
}

std::optional<Bytes> SimulatedCardSystem::AnswerApplication(const CardCommand &command)
{
    const std::string name = ToText(command.data);
    switch (command.Head()) {
    case 0x80200000:
        return CreateApplication(command), Bytes();
    case 0x80210000:
        return ListApplications();
    case 0x80220001:
        return DeleteApplication(name), Bytes();
    case 0x80230001:
        return ApplicationNamed(name), Bytes();
    case 0x80E20600: {
        CardData data(command.data);
        const auto found = m_applications.find(data.Short());
        if (found == m_applications.end())
            break; // the hidden area has one without any application
        m_chip.login.LogOut(found->second.userPin);
        m_chip.login.LogOut(found->second.administratorPin);
        return Bytes();
    }
    }
    return std::nullopt;
}

void SimulatedCardSystem::CreateApplication(const CardCommand &command)
{
    CardData data(command.data);
    const uint16_t id = data.Short();
    const uint8_t createRight = data.Byte();
    Application application;
    application.administratorPin = data.Byte();
    application.userPin = data.Byte();
    data.Short();
    const Bytes name = data.Take(data.Byte());
    application.name = ToText(name);
    const auto takePin = [&] {
        Bytes record = data.Take(kRecordHeader);
        Append(record, data.Take(record[7]));
        data.Short(); // the application
        return record;
    };
    const Bytes administratorPin = takePin(), userPin = takePin();

    if (name.empty() || name.size() > kLongestName)
        throw Refusal{kWrongData};
    if (m_applications.size() == kMostApplications)
        throw Refusal{kNoRoom};
    for (const auto &[other, known] : m_applications)
        if (other == id || known.name == application.name)
            throw Refusal{kExists};
    WritePin(administratorPin, true);
    WritePin(userPin, true);
    m_files.MakeFolder(id);
    m_files.SetCreateRight(id, createRight);
    m_applications[id] = application;
}

uint16_t SimulatedCardSystem::ApplicationNamed(const std::string &name) const
{
    for (const auto &[id, application] : m_applications)
        if (application.name == name)
            return id;
    throw Refusal{kNotFound};
}

void SimulatedCardSystem::DeleteApplication(const std::string &name)
{
    const uint16_t id = ApplicationNamed(name);
    const Application &application = m_applications[id];
    for (const uint8_t pin : {application.administratorPin, application.userPin}) {
        m_chip.login.LogOut(pin);
        if (pin != CardLogin::kHiddenArea) // which keeps its PIN
            m_chip.login.Remove(pin);
    }
    m_files.RemoveApplication(id);
    m_applications.erase(id);
}

Bytes SimulatedCardSystem::ListApplications() const
{
    Bytes list;
    for (const auto &[id, application] : m_applications) {
        Append(list, Bytes{static_cast<uint8_t>(id >> 8), static_cast<uint8_t>(id),
                           static_cast<uint8_t>(application.name.size())});
        Bytes name(application.name.begin(), application.name.end());
        name.resize(kLongestName);
        Append(list, name);
    }
    return list;
}
