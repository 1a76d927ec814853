#include "didu/legacy/hafs/export.h"
#include "didu/legacy/hafs/files.h"
#include "didu/legacy/hafs/hafs.h"
#include "didu/legacy/hafs/text.h"
#include "didu/shared/handle_table.h"

namespace
{

struct HAFS_FIND_OBJ
{
    Connection key;
    std::u16string directory; // with its backslash
    std::u16string pattern;
    uint32_t cluster = 0;
    SlotPlace last; // of the entry that was found last
    uint64_t generation = 0;
};

HandleTable<HAFS_FIND_OBJ> &Listings()
{
    static auto &listings = *new HandleTable<HAFS_FIND_OBJ>;
    return listings;
}

bool LeadsToRoot(const DirectoryEntry &entry)
{
    return entry.data.dwFirstCluster == kRootCluster;
}

// From the leaves to the root; each entry is gone for good before the next one.
void DeleteTree(Volume &volume, const DirectoryEntry &directory)
{
    const std::vector<EntryInTree> tree = GetTree(volume, directory);
    Require(std::none_of(tree.begin(), tree.end(), LeadsToRoot), HAFS_ROOT_NOT_DELETABLE);
    for (auto entry = tree.rbegin(); entry != tree.rend(); ++entry)
        DeleteEntry(volume, *entry);
}

// '*' stands for any end.
bool Matches(const std::u16string &name, const std::u16string &pattern)
{
    const size_t star = pattern.find(u'*');
    return star == std::u16string::npos ? name == pattern
                                        : name.compare(0, star, pattern, 0, star) == 0;
}

// False at the end.
bool FindNext(DirectoryReader &reader, HAFS_FIND_OBJ &listing, HAFS_ENTRY &result)
{
    DirectoryEntry entry;
    while (reader.Next(entry)) {
        if (!Matches(entry.name, listing.pattern))
            continue;
        listing.last = entry.slots.back();
        result.ulFileAttributes = entry.data.dwAttr;
        result.ulFileSize = entry.data.dwFileLen;
        Require(FillName(result, listing.directory + entry.name), HAFS_NAME_TOO_LONG);
        return true;
    }
    return false;
}

} // namespace

void CreateHiddenDirectory(const Connection &key, const std::u16string &name)
{
    Volume volume(key);
    const DirectoryEntry made = HAFsCreateFile(volume, name, HAFS_ATTRIBUTE_DIRECTORY);
    volume.Commit(made.data.dwFirstCluster, ClusterTable::Anchor::Last);
}

void ListHiddenDirectory(const Connection &key, const std::u16string &name,
                         const std::function<void(const DirectoryEntry &entry)> &take)
{
    Volume volume(key);
    DirectoryReader reader(volume, GetDirStartCluster(volume, name));
    for (DirectoryEntry entry; reader.Next(entry);)
        take(entry);
}

void CheckHiddenTree(const Connection &key, const std::u16string &name)
{
    Volume volume(key);
    DirectoryEntry top;
    top.data.dwAttr = HAFS_ATTRIBUTE_DIRECTORY;
    top.data.dwFirstCluster = GetDirStartCluster(volume, name);
    const std::vector<EntryInTree> tree = GetTree(volume, top);
    Require(std::none_of(tree.begin() + 1, tree.end(), LeadsToRoot), HAFS_UNKNOWN_ERROR);
}

void ForgetListings(const HAFS_DEV_INFO &key)
{
    Listings().RemoveIf([&](const HAFS_FIND_OBJ &listing) { return listing.key.get() == &key; });
}

uint32_t HAFS_CreateDir(int device, const HAFS_TEXT *path)
{
    return Export("HAFS_CreateDir", [&] {
        Require(device != -1 && path, HAFS_INVALID_PARAMETER);
        const std::u16string name = CheckDirectoryName(UnitsOf(path).c_str());
        CreateHiddenDirectory(ConnectionOf(device), name);
    });
}

uint32_t HAFS_CreateDirEx(int device, const HAFS_TEXT *path)
{
    return Export("HAFS_CreateDirEx", [&] {
        Require(device != -1 && path, HAFS_INVALID_PARAMETER);
        const std::u16string name = CheckDirectoryName(UnitsOf(path).c_str());
        const Connection key = ConnectionOf(device);
        for (size_t end = name.find(u'\\', 1); end != std::u16string::npos;
             end = name.find(u'\\', end + 1))
            try {
                CreateHiddenDirectory(key, name.substr(0, end));
            } catch (const Failure &failure) {
                if (failure.code != HAFS_FILE_EXISTS)
                    throw;
            }
        CreateHiddenDirectory(key, name);
    });
}

uint32_t HAFS_DeleteDir(int device, const HAFS_TEXT *path, unsigned long flag)
{
    return Export("HAFS_DeleteDir", [&] {
        Require(device != -1 && path && (flag == HAFS_DELETE_EMPTY || flag == HAFS_DELETE_TREE),
                HAFS_INVALID_PARAMETER);
        const std::u16string name = CheckDirectoryName(UnitsOf(path).c_str());
        Volume volume(ConnectionOf(device));
        const uint32_t first = GetDirStartCluster(volume, name);
        Require(first != kRootCluster, HAFS_ROOT_NOT_DELETABLE);
        Require(flag == HAFS_DELETE_TREE || IsDirEmpty(volume, first), HAFS_DIR_NOT_EMPTY);
        DeleteTree(volume, FindEntry(volume, name));
    });
}

uint32_t HAFS_FindFirstFile(int device, const HAFS_TEXT *pattern, void **find, HAFS_ENTRY *entry)
{
    return Export("HAFS_FindFirstFile", [&] {
        if (find)
            *find = nullptr;
        Require(device != -1 && pattern && find && entry, HAFS_INVALID_PARAMETER);
        std::u16string name = IN_GetFileName(UnitsOf(pattern).c_str());
        if (name.back() == u'\\')
            name += u'*';
        HAFS_FIND_OBJ listing;
        SplitName split = HAFsDetachPath(name);
        listing.directory = std::move(split.directory);
        listing.pattern = std::move(split.name);
        listing.key = ConnectionOf(device);
        Volume volume(listing.key);
        listing.cluster = GetDirStartCluster(volume, listing.directory);
        listing.generation = volume.Generation();
        DirectoryReader reader(volume, listing.cluster);
        Require(FindNext(reader, listing, *entry), HAFS_FILE_NOT_FOUND);
        *find = Listings().Add(std::make_shared<HAFS_FIND_OBJ>(std::move(listing)));
    });
}

uint32_t HAFS_FindNextFile(void *find, HAFS_ENTRY *entry)
{
    return Export("HAFS_FindNextFile", [&] {
        const std::shared_ptr<HAFS_FIND_OBJ> listing = Listings().Find(find);
        Require(listing && entry, HAFS_INVALID_PARAMETER);
        Volume volume(listing->key, Volume::Header::Known);
        // Another directory may have come to the place of this one.
        Require(listing->generation == volume.Generation() ||
                    GetDirStartCluster(volume, listing->directory) == listing->cluster,
                HAFS_FILE_NOT_FOUND);
        listing->generation = volume.Generation();
        DirectoryReader reader(volume, listing->cluster);
        reader.StartBehind(listing->last);
        Require(FindNext(reader, *listing, *entry), HAFS_NO_MORE_ITEMS);
    });
}

uint32_t HAFS_FindClose(void *find)
{
    return Export("HAFS_FindClose",
                  [&] { Require(Listings().Remove(find) != nullptr, HAFS_INVALID_PARAMETER); });
}
