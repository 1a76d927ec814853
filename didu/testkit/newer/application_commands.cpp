#include "didu/testkit/newer/newer_firmware.h"
#include "didu/testkit/newer/status_words.h"

#include <algorithm>

// Applications, their PINs and their files.

namespace
{

constexpr size_t kMostApplications = 16;
constexpr size_t kLongestName = 64;
constexpr size_t kLongestFileName = 32;
constexpr size_t kShortestPin = 6, kLongestPin = 16;
constexpr size_t kLargestRead = 4096;
constexpr size_t kLargestFile = 64 * 1024;

// Rights, as GM/T 0016 has them
constexpr uint32_t kAdministrator = 0x01;
constexpr uint32_t kUser = 0x10;
constexpr uint32_t kAnyone = 0xFF;
constexpr uint32_t kRights[] = {kAdministrator, kUser}; // that each type of PIN gives

void CheckName(const std::string &name, size_t longest)
{
    if (name.empty() || name.size() > longest)
        throw Refusal{skf_status::kBadNameLength};
}

void CheckNewPin(const std::string &pin)
{
    if (pin.size() < kShortestPin || pin.size() > kLongestPin)
        throw Refusal{skf_status::kBadPinLength};
}

uint32_t PinType(Payload &payload)
{
    const uint32_t type = payload.Number();
    if (type > 1)
        throw Refusal{skf_status::kBadPinType};
    return type;
}

} // namespace

NewerFirmware::Application &NewerFirmware::Current()
{
    const auto found = m_applications.find(m_current);
    if (found == m_applications.end())
        throw Refusal{skf_status::kNoApplication};
    return found->second;
}

NewerFirmware::Application &NewerFirmware::CurrentForUser()
{
    Application &application = Current();
    CheckRights(kUser);
    return application;
}

void NewerFirmware::CheckRights(uint32_t rights) const
{
    if (rights != kAnyone && (rights & m_loggedIn) == 0)
        throw Refusal{skf_status::kNotLoggedIn};
}

uint32_t NewerFirmware::NumberOf(const std::string &name)
{
    const auto found = std::find(m_opened.begin(), m_opened.end(), name);
    const auto index = static_cast<uint32_t>(found - m_opened.begin());
    if (found == m_opened.end())
        m_opened.push_back(name);
    return index + 1;
}

Bytes NewerFirmware::CreateApplication(Payload &payload)
{
    const std::string name = payload.Text();
    Application application;
    for (Pin &pin : application.pins)
        pin.text = payload.Text();
    application.tries = std::clamp<uint32_t>(payload.Byte(), 1, 15);
    application.createFileRights = payload.Number();
    CheckName(name, kLongestName);
    for (Pin &pin : application.pins) {
        CheckNewPin(pin.text);
        pin.triesLeft = application.tries;
    }
    if (m_applications.count(name))
        throw Refusal{skf_status::kApplicationExists};
    if (m_applications.size() == kMostApplications || !m_power.TakePage())
        throw Refusal{skf_status::kFull};
    m_applications[name] = std::move(application);
    m_current = name;
    m_loggedIn = 0;
    return NumberBytes(NumberOf(name));
}

Bytes NewerFirmware::ListApplications(Payload &)
{
    return NameList(m_applications);
}

Bytes NewerFirmware::DeleteApplication(Payload &payload)
{
    const std::string name = payload.Text();
    if (!m_applications.count(name))
        throw Refusal{skf_status::kNoApplication};
    if (!m_power.TakePage())
        return {};
    m_applications.erase(name);
    if (m_current == name) {
        m_current.clear();
        m_loggedIn = 0;
    }
    return {};
}

Bytes NewerFirmware::OpenApplication(Payload &payload)
{
    const std::string name = payload.Text();
    if (!m_applications.count(name))
        throw Refusal{skf_status::kNoApplication};
    if (m_current != name)
        m_loggedIn = 0;
    m_current = name;
    return NumberBytes(NumberOf(name));
}

Bytes NewerFirmware::CloseApplication(Payload &payload)
{
    const uint32_t number = payload.Number();
    if (number == 0 || number > m_opened.size())
        throw Refusal{skf_status::kBadHandle};
    if (m_opened[number - 1] == m_current) {
        m_current.clear();
        m_loggedIn = 0;
    }
    return {};
}

// A wrong one ends that user's login.
void NewerFirmware::CheckPin(Application &application, uint32_t type, const std::string &given)
{
    Pin &pin = application.pins[type];
    if (pin.triesLeft == 0)
        throw Refusal{skf_status::kPinLocked, NumberBytes(0)};
    if (pin.text != given) {
        m_loggedIn &= ~kRights[type];
        --pin.triesLeft;
        throw Refusal{static_cast<uint16_t>(skf_status::kWrongPin + pin.triesLeft),
                      NumberBytes(pin.triesLeft)};
    }
    pin.triesLeft = application.tries;
}

Bytes NewerFirmware::VerifyPin(Payload &payload)
{
    const uint32_t type = PinType(payload);
    Application &application = Current();
    CheckPin(application, type, payload.LongText());
    m_loggedIn |= kRights[type];
    return NumberBytes(application.tries);
}

Bytes NewerFirmware::ChangePin(Payload &payload)
{
    const uint32_t type = PinType(payload);
    const std::string old = payload.LongText(), changed = payload.LongText();
    Application &application = Current();
    CheckNewPin(changed);
    CheckPin(application, type, old);
    if (!m_power.TakePage())
        return {};
    Pin &pin = application.pins[type];
    pin.text = changed;
    pin.first = false;
    return NumberBytes(application.tries);
}

Bytes NewerFirmware::PinInformation(Payload &payload)
{
    const uint32_t type = PinType(payload);
    const Application &application = Current();
    Bytes answer = NumberBytes(application.tries);
    AppendNumber(answer, application.pins[type].triesLeft);
    AppendNumber(answer, application.pins[type].first);
    return answer;
}

Bytes NewerFirmware::UnblockPin(Payload &payload)
{
    const std::string administrators = payload.LongText(), users = payload.LongText();
    Application &application = Current();
    CheckNewPin(users);
    CheckPin(application, 0, administrators);
    if (m_power.TakePage())
        application.pins[1] = {users, application.tries, false};
    return NumberBytes(application.tries);
}

Bytes NewerFirmware::LogOut(Payload &)
{
    m_loggedIn = 0;
    return {};
}

NewerFirmware::CardFile &NewerFirmware::FileNamed(const std::string &name)
{
    Application &application = Current();
    const auto found = application.files.find(name);
    if (found == application.files.end())
        throw Refusal{skf_status::kNoFile};
    return found->second;
}

Bytes NewerFirmware::CreateFile(Payload &payload)
{
    const std::string name = payload.Text();
    const uint32_t size = payload.Number();
    Application &application = Current();
    CardFile file;
    file.readRights = payload.Number();
    file.writeRights = payload.Number();
    CheckRights(application.createFileRights);
    CheckName(name, kLongestFileName);
    if (application.files.count(name))
        throw Refusal{skf_status::kFileExists};
    if (size > kLargestFile || !m_power.TakePage())
        throw Refusal{skf_status::kFull};
    file.data.resize(size);
    application.files[name] = std::move(file);
    return {};
}

Bytes NewerFirmware::DeleteFile(Payload &payload)
{
    const std::string name = payload.Text();
    CheckRights(FileNamed(name).writeRights);
    if (m_power.TakePage())
        Current().files.erase(name);
    return {};
}

Bytes NewerFirmware::ListFiles(Payload &)
{
    return NameList(Current().files);
}

Bytes NewerFirmware::FileInformation(Payload &payload)
{
    const std::string name = payload.Text();
    const CardFile &file = FileNamed(name);
    Bytes answer(name.begin(), name.end());
    answer.resize(kLongestFileName);
    AppendNumber(answer, static_cast<uint32_t>(file.data.size()));
    AppendNumber(answer, file.readRights);
    AppendNumber(answer, file.writeRights);
    return answer;
}

Bytes NewerFirmware::ReadFile(Payload &payload)
{
    const CardFile &file = FileNamed(payload.Text());
    const size_t offset = payload.Number(), size = payload.Number();
    CheckRights(file.readRights);
    if (offset > file.data.size())
        throw Refusal{skf_status::kBadParameter};
    const size_t length = std::min({size, file.data.size() - offset, kLargestRead});
    Bytes answer = NumberBytes(static_cast<uint32_t>(length));
    Append(answer, file.data.data() + offset, length);
    return answer;
}

Bytes NewerFirmware::WriteFile(Payload &payload)
{
    CardFile &file = FileNamed(payload.Text());
    const size_t offset = payload.Number(), size = payload.Number();
    const uint8_t *data = payload.Take(size);
    CheckRights(file.writeRights);
    if (offset > file.data.size() || size > file.data.size() - offset)
        throw Refusal{skf_status::kBadDataLength};
    if (m_power.TakePage())
        std::copy_n(data, size, file.data.begin() + static_cast<std::ptrdiff_t>(offset));
    return {};
}
