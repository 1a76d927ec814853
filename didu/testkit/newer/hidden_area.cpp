#include "didu/testkit/newer/hidden_area.h"

#include <algorithm>

namespace
{

constexpr uint32_t kBlock = 4096;
constexpr int kTries = 10;
constexpr char kFirstPin[] = "12345678";
constexpr size_t kLargestPiece = 4080;
constexpr size_t kLongestName = 255;

constexpr uint32_t kFolderAttribute = 0x40000;
constexpr uint32_t kOpenReadOnly = 1;
constexpr uint32_t kOpenCreate = 0x800000;
constexpr uint32_t kDeleteOnlyEmpty = 1;
constexpr uint32_t kDeleteContents = 2;

// Status words: 6Exx and 6Fxx carry the low byte of a result code.
constexpr uint16_t kBadParameter = 0x6E01;
constexpr uint16_t kNotFound = 0x6F03;
constexpr uint16_t kExists = 0x6F04;
constexpr uint16_t kReadOnly = 0x6F05;
constexpr uint16_t kFull = 0x6F08;
constexpr uint16_t kIsRoot = 0x6F09;
constexpr uint16_t kNotEmpty = 0x6F0A;
constexpr uint16_t kNoMore = 0x6F0B;
constexpr uint16_t kBadPinLength = 0x6F15;
constexpr uint16_t kBadName = 0x6F18;
constexpr uint16_t kNotAllowed = 0x6F1B;
constexpr uint16_t kStaleHandle = 0x6F1C;
constexpr uint16_t kNotLoggedIn = 0x6982;
constexpr uint16_t kPinLocked = 0x6983;

uint64_t BlocksOf(size_t length)
{
    return (uint64_t(length) + kBlock - 1) / kBlock * kBlock;
}

bool IsGoodName(const std::string &name)
{
    return !name.empty() && name != "." && name != ".." && name.size() <= 3 * kLongestName &&
           name.find_first_of(":*?\"<>|") == std::string::npos;
}

// '*' stands for any text, '?' for one character.
bool Matches(const char *name, const char *pattern)
{
    if (*pattern == '*')
        return Matches(name, pattern + 1) || (*name && Matches(name + 1, pattern));
    if (!*pattern || !*name)
        return *pattern == *name;
    return (*pattern == '?' || *pattern == *name) && Matches(name + 1, pattern + 1);
}

std::string PathFrom(Payload &payload)
{
    return payload.TextOf(payload.Short());
}

} // namespace

HiddenArea::HiddenArea(uint32_t sizeInKiB, PowerSupply &power)
    : m_sizeInKiB(sizeInKiB), m_power(power), m_pin(kFirstPin), m_tries(kTries)
{
    Format();
}

void HiddenArea::PowerUp()
{
    LogOut();
    m_lastNumber = 0;
}

void HiddenArea::LogOut()
{
    m_loggedIn = false;
    m_files.clear();
    m_listings.clear();
}

void HiddenArea::Format()
{
    m_files.clear();
    m_listings.clear();
    m_root = std::make_shared<Entry>();
    m_root->isFolder = true;
    m_used = 0;
}

Bytes HiddenArea::Execute(uint16_t code, Payload &payload)
{
    switch (code) { // what needs no PIN
    case 0x0700:
        return VerifyPin(payload);
    case 0x0701:
        return ChangePin(payload);
    case 0x0702:
        return LogOut(), Bytes();
    case 0x0712:
        return NumberBytes(m_sizeInKiB);
    case 0x0713:
        return NumberBytes(static_cast<uint32_t>(FreeBytes() / 1024));
    case 0x0714:
        return NumberBytes(kBlock);
    }
    if (!m_loggedIn)
        throw Refusal{kNotLoggedIn};
    switch (code) {
    case 0x0710:
    case 0x0711:
        return Format(), Bytes();
    case 0x0720:
        return OpenFileOrCreate(payload);
    case 0x0721:
        return m_files.erase(payload.Number()) ? Bytes() : throw Refusal{kStaleHandle};
    case 0x0722:
        return ReadPiece(payload);
    case 0x0723:
        return WritePiece(payload);
    case 0x0724:
        return SetPosition(payload);
    case 0x0725:
        return Truncate(payload), Bytes();
    case 0x0726:
        return NumberBytes(static_cast<uint32_t>(FileOf(payload.Number()).entry->data.size()));
    case 0x0730:
        return DeleteFile(payload), Bytes();
    case 0x0731:
        return Rename(payload), Bytes();
    case 0x0732:
        return CreateFolder(payload), Bytes();
    case 0x0733:
        return DeleteFolder(payload), Bytes();
    case 0x0740:
        return FindFirst(payload);
    case 0x0741:
        return FindNext(payload);
    case 0x0742:
        return m_listings.erase(payload.Number()) ? Bytes() : throw Refusal{kStaleHandle};
    }
    throw Refusal{0x6D00};
}

void HiddenArea::CheckPin(const std::string &pin)
{
    if (m_tries == 0)
        throw Refusal{kPinLocked, {0, 0, 0, 0}};
    if (pin != m_pin) {
        --m_tries;
        throw Refusal{static_cast<uint16_t>(0x63C0 + m_tries),
                      NumberBytes(static_cast<uint32_t>(m_tries))};
    }
    m_tries = kTries;
}

Bytes HiddenArea::VerifyPin(Payload &payload)
{
    CheckPin(payload.Text());
    m_loggedIn = true;
    return NumberBytes(static_cast<uint32_t>(m_tries));
}

Bytes HiddenArea::ChangePin(Payload &payload)
{
    const std::string old = payload.Text(), changed = payload.Text();
    if (changed.size() < 6 || changed.size() > 32)
        throw Refusal{kBadPinLength};
    CheckPin(old);
    m_pin = changed;
    return NumberBytes(static_cast<uint32_t>(m_tries));
}

HiddenArea::Place HiddenArea::Resolve(const std::string &path) const
{
    Place place{m_root, path};
    std::string &rest = place.name;
    for (;;) {
        rest.erase(0, std::min(rest.find_first_not_of('/'), rest.size()));
        rest.erase(rest.find_last_not_of('/') + 1);
        const size_t slash = rest.find('/');
        // A planted name may hold slashes itself.
        if (slash == std::string::npos || place.folder->entries.count(rest))
            return place;
        const auto found = place.folder->entries.find(rest.substr(0, slash));
        if (found == place.folder->entries.end() || !found->second->isFolder)
            throw Refusal{kNotFound};
        place.folder = found->second;
        rest.erase(0, slash);
    }
}

std::shared_ptr<HiddenArea::Entry> HiddenArea::Find(const std::string &path) const
{
    const Place place = Resolve(path);
    if (place.name.empty())
        return m_root;
    const auto found = place.folder->entries.find(place.name);
    if (found == place.folder->entries.end())
        throw Refusal{kNotFound};
    return found->second;
}

HiddenArea::OpenFile &HiddenArea::FileOf(uint32_t number)
{
    const auto found = m_files.find(number);
    if (found == m_files.end() || found->second.entry->deleted)
        throw Refusal{kStaleHandle};
    return found->second;
}

uint64_t HiddenArea::FreeBytes() const
{
    return uint64_t(m_sizeInKiB) * 1024 - m_used;
}

Bytes HiddenArea::OpenFileOrCreate(Payload &payload)
{
    const uint32_t flags = payload.Number();
    const Place place = Resolve(PathFrom(payload));
    if (flags != 0 && flags != kOpenReadOnly && flags != kOpenCreate)
        throw Refusal{kBadParameter};
    if (place.name.empty())
        throw Refusal{kNotAllowed};
    std::shared_ptr<Entry> &entry = place.folder->entries[place.name];
    if (flags == kOpenCreate) {
        if (entry)
            throw Refusal{kExists};
        if (!IsGoodName(place.name) || !m_power.TakePage()) {
            place.folder->entries.erase(place.name);
            throw Refusal{kBadName};
        }
        entry = std::make_shared<Entry>();
    } else if (!entry) {
        place.folder->entries.erase(place.name);
        throw Refusal{kNotFound};
    } else if (entry->isFolder) {
        throw Refusal{kNotAllowed};
    }
    m_files[++m_lastNumber] = {entry, flags == kOpenReadOnly, 0};
    Bytes answer = NumberBytes(m_lastNumber);
    AppendNumber(answer, static_cast<uint32_t>(entry->data.size()));
    return answer;
}

Bytes HiddenArea::ReadPiece(Payload &payload)
{
    OpenFile &file = FileOf(payload.Number());
    const size_t wanted = std::min<size_t>(payload.Number(), kLargestPiece);
    const Bytes &data = file.entry->data;
    const size_t from = std::min<size_t>(file.position, data.size());
    const size_t length = std::min(wanted, data.size() - from);
    Bytes answer = NumberBytes(static_cast<uint32_t>(length));
    Append(answer, data.data() + from, length);
    file.position += static_cast<uint32_t>(length);
    return answer;
}

Bytes HiddenArea::WritePiece(Payload &payload)
{
    OpenFile &file = FileOf(payload.Number());
    const size_t length = payload.Number();
    const size_t stored = Store(file, payload.Take(length), length);
    if (stored == 0 && length > 0)
        throw Refusal{kFull};
    return NumberBytes(static_cast<uint32_t>(stored));
}

// As much as there is room and power for, at the file's position, which moves on.
size_t HiddenArea::Store(OpenFile &file, const uint8_t *data, size_t length)
{
    if (file.readOnly)
        throw Refusal{kReadOnly};
    Bytes &stored = file.entry->data;
    size_t done = 0;
    while (done < length) {
        const size_t piece = std::min<size_t>(kBlock - file.position % kBlock, length - done);
        const size_t end = std::max<size_t>(stored.size(), file.position + piece);
        const uint64_t growth = BlocksOf(end) - BlocksOf(stored.size());
        if (growth > FreeBytes() || !m_power.TakePage())
            break;
        m_used += growth;
        if (end > stored.capacity())
            stored.reserve(end * 2);
        stored.resize(end);
        std::copy_n(data + done, piece, stored.begin() + file.position);
        file.position += static_cast<uint32_t>(piece);
        done += piece;
    }
    return done;
}

Bytes HiddenArea::SetPosition(Payload &payload)
{
    OpenFile &file = FileOf(payload.Number());
    const uint8_t mode = payload.Byte();
    const int64_t offset = static_cast<int32_t>(payload.Number());
    const int64_t bases[] = {0, file.position, static_cast<int64_t>(file.entry->data.size())};
    if (mode < 1 || mode > 3)
        throw Refusal{kBadParameter};
    const int64_t position = bases[mode - 1] + offset;
    if (position < 0 || position >= UINT32_MAX)
        throw Refusal{kBadParameter};
    file.position = static_cast<uint32_t>(position);
    return NumberBytes(file.position);
}

void HiddenArea::Truncate(Payload &payload)
{
    OpenFile &file = FileOf(payload.Number());
    const size_t length = payload.Number();
    Bytes &data = file.entry->data;
    if (file.readOnly)
        throw Refusal{kReadOnly};
    if (length > data.size())
        throw Refusal{kBadParameter};
    if (!m_power.TakePage())
        return;
    m_used -= BlocksOf(data.size()) - BlocksOf(length);
    data.resize(length);
    file.position = std::min(file.position, static_cast<uint32_t>(length));
}

void HiddenArea::DeleteFile(Payload &payload)
{
    const Place place = Resolve(PathFrom(payload));
    const auto found = place.folder->entries.find(place.name);
    if (found == place.folder->entries.end())
        throw Refusal{kNotFound};
    if (found->second->isFolder)
        throw Refusal{kNotAllowed};
    if (!m_power.TakePage())
        return;
    m_used -= BlocksOf(found->second->data.size());
    found->second->deleted = true;
    place.folder->entries.erase(found);
}

void HiddenArea::Rename(Payload &payload)
{
    const std::string oldPath = PathFrom(payload), newPath = PathFrom(payload);
    const Place from = Resolve(oldPath), to = Resolve(newPath);
    const std::shared_ptr<Entry> entry = Find(oldPath);
    if (entry == m_root)
        throw Refusal{kIsRoot};
    if (from.folder != to.folder) // nothing moves between folders
        throw Refusal{kBadParameter};
    if (!IsGoodName(to.name))
        throw Refusal{kBadName};
    if (to.folder->entries.count(to.name))
        throw Refusal{kExists};
    if (!m_power.TakePage())
        return;
    from.folder->entries.erase(from.name);
    to.folder->entries[to.name] = entry;
}

void HiddenArea::CreateFolder(Payload &payload)
{
    const Place place = Resolve(PathFrom(payload));
    if (place.name.empty() || place.folder->entries.count(place.name))
        throw Refusal{kExists};
    if (!IsGoodName(place.name))
        throw Refusal{kBadName};
    if (!m_power.TakePage())
        return;
    const auto folder = std::make_shared<Entry>();
    folder->isFolder = true;
    place.folder->entries[place.name] = folder;
}

void HiddenArea::DeleteFolder(Payload &payload)
{
    const uint32_t flag = payload.Number();
    const std::string path = PathFrom(payload);
    const Place place = Resolve(path);
    const std::shared_ptr<Entry> folder = Find(path);
    if (flag != kDeleteOnlyEmpty && flag != kDeleteContents)
        throw Refusal{kBadParameter};
    if (folder == m_root)
        throw Refusal{kIsRoot};
    if (!folder->isFolder)
        throw Refusal{kNotFound};
    if (!folder->entries.empty() && flag == kDeleteOnlyEmpty)
        throw Refusal{kNotEmpty};
    if (!m_power.TakePage())
        return;
    const std::function<void(Entry &)> remove = [&](Entry &entry) {
        entry.deleted = true;
        m_used -= BlocksOf(entry.data.size());
        for (const auto &[name, inner] : entry.entries)
            remove(*inner);
    };
    remove(*folder);
    place.folder->entries.erase(place.name);
}

Bytes HiddenArea::FindFirst(Payload &payload)
{
    const std::string path = PathFrom(payload);
    Place place = Resolve(path);
    if (place.name.empty() || path.back() == '/') { // a folder: all that is in it
        place.folder = Find(path);
        place.name = "*";
    }
    Listing listing;
    for (const auto &[name, entry] : place.folder->entries)
        if (Matches(name.c_str(), place.name.c_str()))
            listing.found.emplace_back(name, entry);
    const Bytes first = NextEntry(listing);
    Bytes answer = NumberBytes(++m_lastNumber);
    Append(answer, first);
    m_listings[m_lastNumber] = std::move(listing);
    return answer;
}

Bytes HiddenArea::FindNext(Payload &payload)
{
    const auto found = m_listings.find(payload.Number());
    if (found == m_listings.end())
        throw Refusal{kStaleHandle};
    return NextEntry(found->second);
}

Bytes HiddenArea::NextEntry(Listing &listing)
{
    while (listing.next < listing.found.size() && listing.found[listing.next].second->deleted)
        ++listing.next;
    if (listing.next == listing.found.size())
        throw Refusal{kNoMore};
    const auto &[name, entry] = listing.found[listing.next++];
    Bytes answer = NumberBytes(entry->isFolder ? kFolderAttribute : 0);
    AppendNumber(answer, static_cast<uint32_t>(entry->data.size()));
    answer.push_back(static_cast<uint8_t>(name.size()));
    answer.push_back(static_cast<uint8_t>(name.size() >> 8));
    Append(answer, name);
    return answer;
}

std::optional<size_t> HiddenArea::Read(uint32_t number, uint32_t position, uint8_t *data,
                                       size_t length)
{
    const auto found = m_files.find(number);
    if (!m_loggedIn || found == m_files.end() || found->second.entry->deleted)
        return std::nullopt;
    const Bytes &stored = found->second.entry->data;
    const size_t from = std::min<size_t>(position, stored.size());
    length = std::min(length, stored.size() - from);
    std::copy_n(stored.begin() + static_cast<std::ptrdiff_t>(from), length, data);
    found->second.position = position + static_cast<uint32_t>(length);
    return length;
}

std::optional<size_t> HiddenArea::Write(uint32_t number, uint32_t position, const uint8_t *data,
                                        size_t length)
{
    const auto found = m_files.find(number);
    if (!m_loggedIn || found == m_files.end() || found->second.entry->deleted ||
        found->second.readOnly)
        return std::nullopt;
    found->second.position = position;
    return Store(found->second, data, length);
}

bool HiddenArea::Plant(const std::string &folder, const std::string &name, const Bytes &data)
{
    try {
        const auto entry = std::make_shared<Entry>();
        entry->data = data;
        m_used += BlocksOf(data.size());
        Find(folder)->entries[name] = entry;
        return true;
    } catch (const Refusal &) {
        return false;
    }
}
