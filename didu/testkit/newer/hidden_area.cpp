#include "didu/testkit/newer/hidden_area.h"

#include <algorithm>

namespace
{

using namespace hafs_status;

constexpr int kTries = 10;
constexpr char kFirstPin[] = "12345678";
constexpr size_t kLargestPiece = 4080;
constexpr size_t kLongestName = 255;

constexpr uint32_t kFolderAttribute = 0x40000;
constexpr uint32_t kOpenReadOnly = 1;
constexpr uint32_t kOpenCreate = 0x800000;
constexpr uint32_t kDeleteOnlyEmpty = 1;
constexpr uint32_t kDeleteContents = 2;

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

// What was closed makes room for what is opened next.
template <class Map>
uint32_t LowestFreeNumber(const Map &open)
{
    uint32_t number = 1;
    while (open.count(number))
        ++number;
    return number;
}

std::string PathFrom(Payload &payload)
{
    return payload.TextOf(payload.Short());
}

} // namespace

HiddenArea::HiddenArea(uint32_t sizeInKiB, PowerSupply &power)
    : m_power(power), m_tree(sizeInKiB), m_pin(kFirstPin), m_tries(kTries)
{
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
    m_tree.Clear();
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
        return NumberBytes(m_tree.SizeInKiB());
    case 0x0713:
        return NumberBytes(static_cast<uint32_t>(m_tree.FreeBytes() / 1024));
    case 0x0714:
        return NumberBytes(FileTree::kBlock);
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
        LogOut();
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

HiddenArea::OpenFile &HiddenArea::FileOf(uint32_t number)
{
    const auto found = m_files.find(number);
    if (found == m_files.end() || found->second.entry->deleted)
        throw Refusal{kStaleHandle};
    return found->second;
}

Bytes HiddenArea::OpenFileOrCreate(Payload &payload)
{
    const uint32_t flags = payload.Number();
    const FileTree::Place place = m_tree.Resolve(PathFrom(payload));
    if (flags != 0 && flags != kOpenReadOnly && flags != kOpenCreate)
        throw Refusal{kBadParameter};
    std::shared_ptr<Entry> entry = place.Find();
    if (flags == kOpenCreate) {
        if (entry)
            throw Refusal{kExists};
        if (!IsGoodName(place.name))
            throw Refusal{kBadName};
        entry = std::make_shared<Entry>();
        if (m_power.TakePage())
            place.folder->entries[place.name] = entry;
    }
    if (!entry)
        throw Refusal{kNotFound};
    if (entry->isFolder)
        throw Refusal{kNotAllowed};
    const uint32_t number = LowestFreeNumber(m_files);
    m_files[number] = {entry, flags == kOpenReadOnly, 0};
    Bytes answer = NumberBytes(number);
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
        const size_t inBlock = FileTree::kBlock - file.position % FileTree::kBlock;
        const size_t piece = std::min<size_t>(inBlock, length - done);
        const size_t end = std::max<size_t>(stored.size(), file.position + piece);
        if (!m_tree.Resize(*file.entry, end) || !m_power.TakePage())
            break;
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
    if (file.readOnly)
        throw Refusal{kReadOnly};
    if (length > file.entry->data.size())
        throw Refusal{kBadParameter};
    if (!m_power.TakePage())
        return;
    m_tree.Resize(*file.entry, length);
    file.position = std::min(file.position, static_cast<uint32_t>(length));
}

void HiddenArea::DeleteFile(Payload &payload)
{
    const FileTree::Place place = m_tree.Resolve(PathFrom(payload));
    const std::shared_ptr<Entry> entry = place.Find();
    if (!entry)
        throw Refusal{kNotFound};
    if (entry->isFolder)
        throw Refusal{kNotAllowed};
    if (m_power.TakePage())
        m_tree.Remove(place);
}

void HiddenArea::Rename(Payload &payload)
{
    const std::string oldPath = PathFrom(payload), newPath = PathFrom(payload);
    const FileTree::Place from = m_tree.Resolve(oldPath), to = m_tree.Resolve(newPath);
    const std::shared_ptr<Entry> entry = m_tree.Find(oldPath);
    if (from.name.empty())
        throw Refusal{kIsRoot};
    if (from.folder != to.folder) // nothing moves between folders
        throw Refusal{kBadParameter};
    if (!IsGoodName(to.name))
        throw Refusal{kBadName};
    if (to.Find())
        throw Refusal{kExists};
    if (!m_power.TakePage())
        return;
    from.folder->entries.erase(from.name);
    to.folder->entries[to.name] = entry;
}

void HiddenArea::CreateFolder(Payload &payload)
{
    const FileTree::Place place = m_tree.Resolve(PathFrom(payload));
    if (place.name.empty() || place.Find())
        throw Refusal{kExists};
    if (!IsGoodName(place.name))
        throw Refusal{kBadName};
    const auto folder = std::make_shared<Entry>();
    folder->isFolder = true;
    if (m_power.TakePage())
        place.folder->entries[place.name] = folder;
}

void HiddenArea::DeleteFolder(Payload &payload)
{
    const uint32_t flag = payload.Number();
    const FileTree::Place place = m_tree.Resolve(PathFrom(payload));
    if (flag != kDeleteOnlyEmpty && flag != kDeleteContents)
        throw Refusal{kBadParameter};
    if (place.name.empty())
        throw Refusal{kIsRoot};
    const std::shared_ptr<Entry> folder = place.Find();
    if (!folder || !folder->isFolder)
        throw Refusal{kNotFound};
    if (!folder->entries.empty() && flag == kDeleteOnlyEmpty)
        throw Refusal{kNotEmpty};
    if (m_power.TakePage())
        m_tree.Remove(place);
}

Bytes HiddenArea::FindFirst(Payload &payload)
{
    const std::string path = PathFrom(payload);
    FileTree::Place place = m_tree.Resolve(path);
    if (place.name.empty() || path.back() == '/') { // a folder: all that is in it
        place.folder = m_tree.Find(path);
        place.name = "*";
    }
    Listing listing;
    for (const auto &[name, entry] : place.folder->entries)
        if (Matches(name.c_str(), place.name.c_str()))
            listing.found.emplace_back(name, entry);
    const Bytes first = NextEntry(listing);
    const uint32_t number = LowestFreeNumber(m_listings);
    Bytes answer = NumberBytes(number);
    Append(answer, first);
    m_listings[number] = std::move(listing);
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
        if (!m_tree.Resize(*entry, data.size()))
            return false;
        entry->data = data;
        m_tree.Find(folder)->entries[name] = entry;
        return true;
    } catch (const Refusal &) {
        return false;
    }
}
