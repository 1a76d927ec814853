#include "didu/hafs/copies.h"
#include "didu/shared/plain_name.h"
#include "didu/shared/utf_text.h"
#include "didu/transport/keylink.h"

#include <memory>
#include <vector>

namespace
{

#ifdef _WIN32
constexpr char kHostSeparator = '\\';
#else
constexpr char kHostSeparator = '/';
#endif
constexpr size_t kLongestHostName = 255;  // bytes
constexpr size_t kLongestHostPath = 1023; // bytes
constexpr size_t kLongestPath = HAFS_MAX_NAME - 1;

// An entry of a directory, under its name on the host and in the hidden area.
struct Entry
{
    std::string hostName;
    std::u16string name;
    bool isDirectory = false;
};

using Entries = std::vector<Entry>;

HostPath Below(const HostPath &directory, const Entry &entry)
{
    return directory + kHostSeparator + entry.hostName;
}

HiddenPath Below(const HiddenPath &directory, const std::u16string &name)
{
    const bool hasSeparator =
        !directory.empty() && (directory.back() == u'/' || directory.back() == u'\\');
    return directory + (hasSeparator ? u"" : u"/") + name;
}

HiddenPath Below(const HiddenPath &directory, const Entry &entry)
{
    return Below(directory, entry.name);
}

bool IsTooLong(const HostPath &path)
{
    const size_t nameStart = path.rfind(kHostSeparator) + 1;
    return path.size() > kLongestHostPath || path.size() - nameStart > kLongestHostName;
}

bool IsTooLong(const HiddenPath &path)
{
    return path.size() > kLongestPath;
}

unsigned long List(int, const HostPath &directory, Entries &entries)
{
    const std::unique_ptr<pal_dir, void (*)(pal_dir *)> listing(pal_opendir(directory.c_str()),
                                                                pal_closedir);
    if (!listing)
        return HAFS_HOST_FILE_NOT_FOUND;
    pal_dir_entry found;
    while (pal_readdir(listing.get(), &found) == 0) {
        Entry entry;
        entry.hostName = found.name;
        char16_t name[HAFS_MAX_NAME];
        if (utf8_to_utf16(found.name, entry.hostName.size(), name, HAFS_MAX_NAME) > 0)
            entry.name = name;
        entry.isDirectory = found.is_directory || pal_stat_isdir(Below(directory, entry).c_str());
        entries.push_back(entry);
    }
    return HAFS_SUCCESS;
}

Entry FromKey(const HAFS_FIND_DATA &data)
{
    Entry entry;
    entry.name = data.szFullFileName;
    entry.isDirectory = (data.ulFileAttributes & HAFS_ATTRIBUTE_DIRECTORY) != 0;
    char hostName[3 * HAFS_MAX_NAME];
    if (utf16_to_utf8(data.szFullFileName, hostName, sizeof hostName) > 0)
        entry.hostName = hostName;
    return entry;
}

// A listing that breaks off is a failure; what was listed before is there nevertheless.
unsigned long List(int device, const HiddenPath &directory, Entries &entries)
{
    const HiddenPath pattern = Below(directory, u"*");
    if (IsTooLong(pattern))
        return HAFS_NAME_TOO_LONG;
    HAFS_FIND find = nullptr;
    HAFS_FIND_DATA found;
    unsigned long result = HAFS_FindFirstFile(device, pattern.c_str(), &find, &found);
    while (result == HAFS_SUCCESS) {
        entries.push_back(FromKey(found));
        result = HAFS_FindNextFile(find, &found);
    }
    if (find)
        HAFS_FindClose(find);
    return result == HAFS_NO_MORE_ITEMS ? HAFS_SUCCESS : result;
}

// Copies entry after entry until one fails. Those whose names can't be kept are left out; the first
// of them decides the result in the end.
template <typename Copy>
unsigned long CopyEach(const Entries &entries, Copy copy)
{
    unsigned long leftOut = HAFS_SUCCESS;
    for (const Entry &entry : entries) {
        const bool hasName = IsPlainName(entry.hostName.c_str()) && !entry.name.empty();
        const unsigned long result = hasName ? copy(entry) : HAFS_INVALID_NAME;
        const bool isAboutItsName = result == HAFS_INVALID_NAME || result == HAFS_NAME_TOO_LONG;
        if (result != HAFS_SUCCESS && !isAboutItsName)
            return result;
        if (leftOut == HAFS_SUCCESS)
            leftOut = result;
    }
    return leftOut;
}

unsigned long MakeDirectory(int device, const HiddenPath &path)
{
    const unsigned long result = HAFS_CreateDir(device, path.c_str());
    return result == HAFS_FILE_EXISTS ? HAFS_SUCCESS : result;
}

unsigned long MakeDirectory(int, const HostPath &path)
{
    return pal_mkdir(path.c_str()) == 0 || pal_stat_isdir(path.c_str()) ? HAFS_SUCCESS
                                                                        : HAFS_HOST_DIR_NOT_CREATED;
}

template <typename From, typename To>
unsigned long CopyEntries(int device, const From &from, const To &to)
{
    Entries entries;
    const unsigned long listed = List(device, from, entries);
    const unsigned long copied = CopyEach(entries, [&](const Entry &entry) -> unsigned long {
        const From source = Below(from, entry);
        const To target = Below(to, entry);
        if (IsTooLong(source) || IsTooLong(target))
            return HAFS_NAME_TOO_LONG;
        if (!entry.isDirectory)
            return CopyFile(device, source, target);
        const unsigned long made = MakeDirectory(device, target);
        return made != HAFS_SUCCESS ? made : CopyEntries(device, source, target);
    });
    return copied != HAFS_SUCCESS ? copied : listed;
}

} // namespace

unsigned long CopyTree(int device, const HostPath &from, const HiddenPath &to)
{
    return CopyEntries(device, from, to);
}

unsigned long CopyTree(int device, const HiddenPath &from, const HostPath &to)
{
    return CopyEntries(device, from, to);
}

unsigned long CopyTree(int device, const HiddenPath &from, const HiddenPath &to)
{
    return CopyEntries(device, from, to);
}
