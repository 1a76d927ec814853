#include "didu/hafs/copies.h"
#include "didu/shared/tree_copy.h"
#include "didu/transport/keylink.h"

#include <functional>
#include <memory>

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

HiddenPath Join(const HiddenPath &folder, const std::u16string &name)
{
    const bool hasSeparator = !folder.empty() && (folder.back() == u'/' || folder.back() == u'\\');
    const HiddenPath path = folder + (hasSeparator ? u"" : u"/") + name;
    Require(path.size() <= kLongestPath, HAFS_NAME_TOO_LONG);
    return path;
}

// What TreeCopy needs. Folders that exist take up what is copied, and entries whose names can't be
// kept are left out.
struct TreeArea
{
    const int device;
    using Take = std::function<void(const TreeEntry &entry)>;

    uint32_t List(const HostPath &folder, const Take &take) const
    {
        const std::unique_ptr<pal_dir, void (*)(pal_dir *)> listing(pal_opendir(folder.c_str()),
                                                                    pal_closedir);
        Require(listing != nullptr, HAFS_HOST_FILE_NOT_FOUND);
        pal_dir_entry found;
        while (pal_readdir(listing.get(), &found) == 0) {
            const HostPath path = folder + kHostSeparator + found.name;
            take(TreeEntry::OnHost(found.name, found.is_directory || pal_stat_isdir(path.c_str())));
        }
        return HAFS_SUCCESS;
    }
    uint32_t List(const HiddenPath &folder, const Take &take) const
    {
        HAFS_FIND find = nullptr;
        HAFS_FIND_DATA found;
        unsigned long result =
            HAFS_FindFirstFile(device, Join(folder, u"*").c_str(), &find, &found);
        const std::unique_ptr<void, unsigned long (*)(HAFS_FIND)> listing(find, HAFS_FindClose);
        for (; result == HAFS_SUCCESS; result = HAFS_FindNextFile(find, &found))
            take(TreeEntry::OnKey(found.szFullFileName,
                                  (found.ulFileAttributes & HAFS_ATTRIBUTE_DIRECTORY) != 0));
        return result == HAFS_NO_MORE_ITEMS ? HAFS_SUCCESS : static_cast<uint32_t>(result);
    }

    HostPath Below(const HostPath &folder, const TreeEntry &entry) const
    {
        CheckNames(entry);
        const HostPath path = folder + kHostSeparator + entry.hostName;
        Require(path.size() <= kLongestHostPath && entry.hostName.size() <= kLongestHostName,
                HAFS_NAME_TOO_LONG);
        return path;
    }
    HiddenPath Below(const HiddenPath &folder, const TreeEntry &entry) const
    {
        CheckNames(entry);
        return Join(folder, entry.name);
    }
    static void CheckNames(const TreeEntry &entry)
    {
        Require(!entry.hostName.empty() && !entry.name.empty(), HAFS_INVALID_NAME);
    }
    bool IsPassedOver(uint32_t result) const
    {
        return result == HAFS_INVALID_NAME || result == HAFS_NAME_TOO_LONG;
    }

    template <typename From>
    void MakeFolder(const From &, const HiddenPath &to) const
    {
        const unsigned long result = HAFS_CreateDir(device, to.c_str());
        Check(result == HAFS_FILE_EXISTS ? HAFS_SUCCESS : static_cast<uint32_t>(result));
    }
    void MakeFolder(const HiddenPath &, const HostPath &to) const
    {
        Require(pal_mkdir(to.c_str()) == 0 || pal_stat_isdir(to.c_str()),
                HAFS_HOST_DIR_NOT_CREATED);
    }

    template <typename From, typename To>
    void CopyFile(const From &from, const To &to) const
    {
        Check(static_cast<uint32_t>(::CopyFile(device, from, to)));
    }
};

template <typename From, typename To>
unsigned long Copy(int device, const From &from, const To &to)
{
    return ResultOf(HAFS_OUT_OF_MEMORY, HAFS_UNKNOWN_ERROR,
                    [&] { TreeCopy<TreeArea>({device}).Run(from, to); });
}

} // namespace

unsigned long CopyTree(int device, const HostPath &from, const HiddenPath &to)
{
    return Copy(device, from, to);
}

unsigned long CopyTree(int device, const HiddenPath &from, const HostPath &to)
{
    return Copy(device, from, to);
}

unsigned long CopyTree(int device, const HiddenPath &from, const HiddenPath &to)
{
    return Copy(device, from, to);
}
