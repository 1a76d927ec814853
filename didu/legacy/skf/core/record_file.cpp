#include "didu/legacy/skf/core/record_file.h"

#include "didu/legacy/skf/card/file_commands.h"
#include "didu/legacy/skf/core/result_codes.h"

#include <algorithm>
#include <cstring>

static_assert(sizeof(SKF_APP_CTX) == RecordFile::kHeader && sizeof(SKF_CON_CTX) == 80 &&
                  sizeof(SKF_FILE_CTX) == 80,
              "other versions of the library know them so");

namespace
{

enum SlotType : uint8_t
{
    kFree = 0,
    kContainer = 1,
    kFile = 2
};

uint16_t AddressOf(unsigned slot)
{
    return static_cast<uint16_t>(RecordFile::kHeader + slot * RecordFile::kSlot);
}

template <typename Record>
Record As(const std::array<uint8_t, RecordFile::kSlot> &slot)
{
    Record record;
    memcpy(&record, slot.data(), sizeof record);
    return record;
}

template <typename Record>
std::array<uint8_t, RecordFile::kSlot> ToSlot(const Record &record)
{
    std::array<uint8_t, RecordFile::kSlot> slot;
    memcpy(slot.data(), &record, sizeof record);
    return slot;
}

// The name in a record, or an empty one when it can't be a name.
template <typename Record>
std::string NameIn(const Record &record)
{
    return record.bNameLen <= sizeof record.bName ? std::string(record.bName, record.bNameLen) : "";
}

// Writing the same again does no harm, and maybe only the answer was lost.
void Put(const Token &token, size_t offset, const ByteView &data)
{
    const auto write = [&] {
        ZNCryptSelectFile(token, token.Application());
        ZNCryptWriteFile(token, offset, data);
    };
    if (CardResultOf(write) != kCardDone)
        write();
}

} // namespace

const ApplicationPlace &IN_GetPinIDAndRight(uint16_t application)
{
    for (const ApplicationPlace &place : kApplicationPlaces)
        if (place.id == application)
            return place;
    Fail(SAR_INVALIDPARAMERR);
}

RecordFile::RecordFile(const Token &token) : m_token(&token)
{
    ZNCryptSelectFile(token, token.Application());
    const SecretBytes content = ZNCryptReadFile(token, 0, kSize);
    Require(content.size() == kSize, SAR_FAIL);
    memcpy(&m_application, content.data(), kHeader);
    memcpy(m_slots.data(), &content[kHeader], sizeof m_slots);
}

void RecordFile::Write(const Token &token, const SKF_APP_CTX &application)
{
    SecretBytes content(kSize);
    memcpy(content.data(), &application, sizeof application);
    Put(token, 0, content);
}

std::string RecordFile::ApplicationName() const
{
    return NameIn(m_application);
}

unsigned RecordFile::SlotOf(unsigned entry) const
{
    const uint16_t address = m_application.ulConAddrArray[entry];
    for (unsigned slot = 0; slot < kSlots; ++slot)
        if (AddressOf(slot) == address)
            return m_slots[slot][0] == kContainer ? slot : kSlots;
    return kSlots;
}

bool RecordFile::HasContainer(unsigned entry) const
{
    return entry < kContainers && SlotOf(entry) < kSlots && !NameIn(Container(entry)).empty();
}

bool RecordFile::HasFile(unsigned slot) const
{
    return slot < kSlots && m_slots[slot][0] == kFile && !NameIn(File(slot)).empty();
}

SKF_CON_CTX RecordFile::Container(unsigned entry) const
{
    return As<SKF_CON_CTX>(m_slots[SlotOf(entry)]);
}

SKF_FILE_CTX RecordFile::File(unsigned slot) const
{
    return As<SKF_FILE_CTX>(m_slots[slot]);
}

unsigned RecordFile::FindContainer(const std::string &name) const
{
    unsigned entry = 0;
    while (entry < kContainers && !(HasContainer(entry) && NameIn(Container(entry)) == name))
        ++entry;
    return entry;
}

unsigned RecordFile::FindFile(const std::string &name) const
{
    unsigned slot = 0;
    while (slot < kSlots && !(HasFile(slot) && NameIn(File(slot)) == name))
        ++slot;
    return slot;
}

std::vector<std::string> RecordFile::ContainerNames() const
{
    std::vector<std::string> names;
    for (unsigned entry = 0; entry < kContainers; ++entry)
        if (HasContainer(entry))
            names.push_back(NameIn(Container(entry)));
    return names;
}

std::vector<std::string> RecordFile::FileNames() const
{
    std::vector<std::string> names;
    for (unsigned slot = 0; slot < kSlots; ++slot)
        if (HasFile(slot))
            names.push_back(NameIn(File(slot)));
    return names;
}

void RecordFile::WriteApplication(const SKF_APP_CTX &changed)
{
    Put(*m_token, 0, {&changed, sizeof changed});
    m_application = changed;
}

void RecordFile::WriteSlot(unsigned slot, const Slot &changed)
{
    Put(*m_token, AddressOf(slot), {changed.data(), changed.size()});
    m_slots[slot] = changed;
}

unsigned RecordFile::FreeSlot(uint8_t type, unsigned most) const
{
    const auto has = [](uint8_t wanted) {
        return [wanted](const Slot &slot) { return slot[0] == wanted; };
    };
    const auto free = std::find_if(m_slots.begin(), m_slots.end(), has(kFree));
    Require(free != m_slots.end() &&
                std::count_if(m_slots.begin(), m_slots.end(), has(type)) < most,
            SAR_NO_ROOM);
    return static_cast<unsigned>(free - m_slots.begin());
}

// The entry comes first: when the power goes before the slot is written, the entry shows no
// container and is free again.
unsigned RecordFile::AddContainer(const std::string &name)
{
    SKF_APP_CTX application = m_application;
    unsigned entry = kContainers;
    for (unsigned i = kContainers; i-- > 0;)
        if (SlotOf(i) == kSlots) {
            application.ulConAddrArray[i] = 0;
            entry = i;
        }
    Require(entry < kContainers, SAR_NO_ROOM);
    const unsigned slot = FreeSlot(kContainer, kContainers);
    application.ulConAddrArray[entry] = AddressOf(slot);
    WriteApplication(application);

    SKF_CON_CTX record{};
    record.bCtxType = kContainer;
    record.bNameLen = static_cast<uint8_t>(name.size());
    std::copy(name.begin(), name.end(), record.bName);
    try {
        WriteSlot(slot, ToSlot(record));
    } catch (const CardError &) {
        application.ulConAddrArray[entry] = 0;
        CardResultOf([&] { WriteSlot(slot, Slot{}); });
        CardResultOf([&] { WriteApplication(application); });
        throw;
    }
    return entry;
}

void RecordFile::SetContainer(unsigned entry, const SKF_CON_CTX &record)
{
    WriteSlot(SlotOf(entry), ToSlot(record));
}

void RecordFile::RemoveContainer(unsigned entry)
{
    WriteSlot(SlotOf(entry), Slot{});
    // From here on it is gone: an entry that stays shows no container.
    SKF_APP_CTX application = m_application;
    application.ulConAddrArray[entry] = 0;
    CardResultOf([&] { WriteApplication(application); });
}

unsigned RecordFile::FreeFileSlot() const
{
    return FreeSlot(kFile, kFiles);
}

void RecordFile::SetFile(unsigned slot, const SKF_FILE_CTX &record)
{
    SKF_FILE_CTX placed = record;
    placed.ulCtxAddr = AddressOf(slot);
    WriteSlot(slot, ToSlot(placed));
}

void RecordFile::RemoveFile(unsigned slot)
{
    WriteSlot(slot, Slot{});
}
