#pragma once

#include "didu/legacy/hafs/names.h"
#include "didu/legacy/hafs/volume.h"
#include "didu/shared/hafs_codes.h"

// Directories: what is called how, and where its data begin.

struct SlotPlace
{
    uint32_t cluster = kRootCluster;
    uint32_t offset = 0;
};

struct DirectoryEntry
{
    FAT32_ShortEntry data{};
    std::u16string name;
    std::vector<SlotPlace> slots; // those of the name, then that of the data

    bool IsDirectory() const { return (data.dwAttr & HAFS_ATTRIBUTE_DIRECTORY) != 0; }
};

// Reads a directory entry by entry, from the beginning or from behind a place.
class DirectoryReader
{
public:
    DirectoryReader(Volume &volume, uint32_t first)
        : m_volume(volume), m_chain(volume.Table().Chain(first))
    {
    }
    void StartBehind(const SlotPlace &place); // throws HAFS_FILE_NOT_FOUND when it is gone
    bool Next(DirectoryEntry &entry);

private:
    Volume &m_volume;
    const std::vector<uint32_t> m_chain;
    size_t m_at = 0; // in the chain
    uint32_t m_offset = 0;
};

// These throw HAFS_FILE_NOT_FOUND.
uint32_t GetDirStartCluster(Volume &volume, const std::u16string &path);
DirectoryEntry GetDirEntry(Volume &volume, uint32_t directory, const std::u16string &name);
bool HasEntry(Volume &volume, uint32_t directory, const std::u16string &name);
DirectoryEntry FindEntry(Volume &volume, const std::u16string &fullName);

// Writes the name and its data, or takes both away; nothing else of the directory changes.
void AddFileEntry(Volume &volume, uint32_t directory, const std::u16string &name,
                  const FAT32_ShortEntry &data);
void SetFileInvalid(Volume &volume, const DirectoryEntry &entry);
void WriteEntryData(Volume &volume, const DirectoryEntry &entry);

bool IsDirEmpty(Volume &volume, uint32_t directory);

struct EntryInTree : DirectoryEntry
{
    size_t pathLength = 0; // units, from the beginning of the top's name
};
// The top with all that lies below it, each behind the directory that it is in. Refuses trees that
// lead to one cluster twice, or to none that there is; an entry that leads to the root isn't
// followed.
std::vector<EntryInTree> GetTree(Volume &volume, const DirectoryEntry &top);

// Makes an empty file or directory, and answers its entry. Reaches the key with the commit.
DirectoryEntry HAFsCreateFile(Volume &volume, const std::u16string &fullName, uint32_t attributes);
// Removes an entry from the key with everything that it has.
void DeleteEntry(Volume &volume, const DirectoryEntry &entry);
