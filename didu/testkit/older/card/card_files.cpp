#include "didu/testkit/older/card/card_files.h"

#include <algorithm>

namespace
{

constexpr uint16_t kNotFound = 0x6A82;
constexpr uint16_t kExists = 0x6A89;
constexpr uint16_t kNoRoom = 0x6A84;
constexpr uint16_t kNotAllowed = 0x6982;
constexpr uint16_t kNothingSelected = 0x6986;
constexpr uint16_t kBeyondTheEnd = 0x6B00;

constexpr uint8_t kMasterFolder = 0x38, kApplicationFolder = 0x39;
constexpr uint8_t kTransparent = 1, kKeyRecords = 4, kPinRecords = 5;
constexpr size_t kRecord = 40;

// Private keys are used, never read: RSA, SM2 and SM9.
bool IsPrivate(uint8_t type)
{
    return type == 11 || type == 18 || type == 0x14;
}

bool IsKey(uint8_t type)
{
    return IsPrivate(type) || type == 10 || type == 17 || type == 0x13;
}

} // namespace

std::optional<Bytes> CardFiles::Answer(const CardCommand &command)
{
    switch (command.classByte << 8 | command.instruction) {
    case 0x00A4:
        return Select(command);
    case 0x80E0:
        return Create(command), Bytes();
    case 0x000E:
        return Delete(command), Bytes();
    case 0x00B0:
        return Read(command);
    case 0x00D6:
        return Write(command), Bytes();
    }
    return std::nullopt;
}

const CardFiles::File &CardFiles::Find(uint16_t application, uint16_t number) const
{
    const auto found = m_files.find({application, number});
    if (found == m_files.end())
        throw Refusal{kNotFound};
    return found->second;
}

CardFiles::File &CardFiles::Used(uint16_t application, uint16_t number)
{
    m_login.Check(Find(application, number).readRight);
    return m_files[{application, number}];
}

CardFiles::File &CardFiles::Written(uint16_t application, uint16_t number)
{
    m_login.Check(Find(application, number).writeRight);
    return m_files[{application, number}];
}

void CardFiles::Store(File &file, Bytes data)
{
    if (data.size() > file.data.size())
        throw Refusal{kNoRoom};
    if (m_power.TakePage())
        std::copy(data.begin(), data.end(), file.data.begin());
}

void CardFiles::RemoveApplication(uint16_t application)
{
    m_folders.erase(application);
    m_createRights.erase(application);
    for (auto file = m_files.begin(); file != m_files.end();)
        file = file->first.first == application ? m_files.erase(file) : std::next(file);
}

size_t CardFiles::FreeSpace() const
{
    size_t used = 0;
    for (const auto &[name, file] : m_files)
        used += file.data.size();
    return kSpace - std::min(used, kSpace);
}

// The answer tells size, type and rights at the places where programs look.
Bytes CardFiles::Select(const CardCommand &command)
{
    Bytes answer(18);
    CardData data(command.data);
    if (command.p1 == 0) {
        const uint16_t first = data.Short();
        const uint16_t folder = data.Left() ? data.Short() : first;
        const auto found = m_folders.find(folder);
        if (found == m_folders.end())
            throw Refusal{kNotFound};
        answer[8] = folder == kMasterFile ? kMasterFolder : kApplicationFolder;
        answer[12] = found->second.createRight;
        answer[13] = found->second.deleteRight;
        return answer;
    }
    const Name name = {data.Short(), data.Short()};
    const File &file = Find(name.first, name.second);
    m_current = name;
    answer[2] = static_cast<uint8_t>(name.second >> 8);
    answer[3] = static_cast<uint8_t>(name.second);
    answer[4] = static_cast<uint8_t>(file.data.size() >> 8);
    answer[5] = static_cast<uint8_t>(file.data.size());
    answer[8] = file.type;
    answer[11] = file.readRight;
    answer[12] = file.writeRight;
    answer[13] = file.deleteRight;
    return answer;
}

void CardFiles::Create(const CardCommand &command)
{
    CardData data(command.data);
    const uint16_t number = data.Short();
    File file;
    file.type = data.Byte();
    data.Byte();
    if (file.type == kMasterFolder || file.type == kApplicationFolder) {
        data.Byte();
        const uint8_t createRight = data.Byte(), deleteRight = data.Byte();
        if (!m_folders.insert({number, {createRight, deleteRight}}).second)
            throw Refusal{kExists};
        return;
    }
    uint16_t application = 0;
    size_t size = 0;
    if (file.type == kKeyRecords || file.type == kPinRecords) {
        size = data.Byte() * kRecord;
        data.Byte();
        file.writeRight = data.Byte();
    } else if (file.type == kTransparent && data.Left() == 5) {
        size = data.Short();
        file.writeRight = data.Byte();
    } else {
        application = data.Short();
        size = data.Short();
        file.readRight = data.Byte();
        file.writeRight = data.Byte();
        file.deleteRight = data.Byte();
        if (!m_folders.count(application))
            throw Refusal{kNotFound};
        m_login.Check(m_createRights[application]);
        if (IsKey(file.type))
            m_login.Check(file.writeRight);
    }
    if (m_files.count({application, number}))
        throw Refusal{kExists};
    if (size > FreeSpace())
        throw Refusal{kNoRoom};
    file.data.resize(size);
    if (!m_power.TakePage())
        return;
    m_current = {application, number};
    m_files[m_current] = std::move(file);
}

void CardFiles::Delete(const CardCommand &command)
{
    CardData data(command.data);
    const Name name = {data.Short(), data.Short()};
    if (command.p1 == 0) {
        if (!m_folders.erase(name.second))
            throw Refusal{kNotFound};
        if (name.second == kMasterFile) { // with everything in it
            m_folders.clear();
            m_files.clear();
        }
        return;
    }
    m_login.Check(Find(name.first, name.second).deleteRight);
    if (m_power.TakePage())
        m_files.erase(name);
}

CardFiles::File &CardFiles::Current()
{
    const auto found = m_files.find(m_current);
    if (found == m_files.end())
        throw Refusal{kNothingSelected};
    return found->second;
}

Bytes CardFiles::Read(const CardCommand &command)
{
    const File &file = Current();
    m_login.Check(file.readRight);
    if (IsPrivate(file.type))
        throw Refusal{kNotAllowed};
    const size_t offset = command.Selector();
    if (offset > file.data.size())
        throw Refusal{kBeyondTheEnd};
    const size_t length = std::min(command.length, file.data.size() - offset);
    const auto begin = file.data.begin() + static_cast<std::ptrdiff_t>(offset);
    return {begin, begin + static_cast<std::ptrdiff_t>(length)};
}

void CardFiles::Write(const CardCommand &command)
{
    File &file = Current();
    m_login.Check(file.writeRight);
    const size_t offset = command.Selector();
    if (offset + command.data.size() > file.data.size())
        throw Refusal{kBeyondTheEnd};
    if (m_power.TakePage())
        std::copy(command.data.begin(), command.data.end(),
                  file.data.begin() + static_cast<std::ptrdiff_t>(offset));
}
