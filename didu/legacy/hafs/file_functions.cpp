#include "didu/legacy/hafs/export.h"
#include "didu/legacy/hafs/files.h"
#include "didu/legacy/hafs/hafs.h"
#include "didu/legacy/hafs/text.h"
#include "didu/shared/handle_table.h"

namespace
{

constexpr uint32_t kMostBytes = UINT32_MAX; // a position has to stay below

HandleTable<HAFS_FILE_INFO> &OpenFiles()
{
    static auto &files = *new HandleTable<HAFS_FILE_INFO>;
    return files;
}

std::shared_ptr<HAFS_FILE_INFO> FileOf(void *handle)
{
    std::shared_ptr<HAFS_FILE_INFO> file = OpenFiles().Find(handle);
    Require(file != nullptr, HAFS_INVALID_PARAMETER);
    return file;
}

// From where a move starts, and which moves are none.
uint32_t PositionAfter(const HAFS_FILE_INFO &file, unsigned long mode, int offset)
{
    Require(mode >= HAFS_FROM_START && mode <= HAFS_FROM_END, HAFS_INVALID_PARAMETER);
    Require(mode != HAFS_FROM_START || offset >= 0, HAFS_INVALID_PARAMETER);
    Require(mode != HAFS_FROM_END || offset <= 0, HAFS_INVALID_PARAMETER);
    const uint32_t start = mode == HAFS_FROM_START  ? 0
                           : mode == HAFS_FROM_HERE ? file.dwByteOffset
                                                    : file.dwFileLength;
    const int64_t position = int64_t(start) + offset;
    Require(position >= 0, HAFS_END_OF_FILE);
    Require(position < kMostBytes, HAFS_INVALID_PARAMETER);
    return static_cast<uint32_t>(position);
}

} // namespace

HAFS_FILE_INFO OpenHiddenFile(const Connection &key, const std::u16string &name,
                              unsigned long flags)
{
    HAFS_FILE_INFO file;
    file.key = key;
    file.isReadOnly = flags == HAFS_OPEN_READ_ONLY;
    file.fullName = name;
    const bool creates = flags == HAFS_OPEN_CREATE;
    Volume volume(file.key);
    DirectoryEntry entry;
    if (creates) {
        entry = HAFsCreateFile(volume, name, 0);
        volume.Commit(entry.data.dwFirstCluster, ClusterTable::Anchor::Last);
    } else {
        entry = FindEntry(volume, name);
        Require(!entry.IsDirectory(), HAFS_NOT_PERMITTED);
        if (!file.isReadOnly) // who writes along a chain without end would overwrite the beginning
            volume.Table().Chain(entry.data.dwFirstCluster);
    }
    file.dwStartCluster = entry.data.dwFirstCluster;
    file.dwFileLength = entry.data.dwFileLen;
    file.generation = volume.Generation();
    return file;
}

void ForgetOpenFiles(const HAFS_DEV_INFO &key)
{
    OpenFiles().RemoveIf([&](const HAFS_FILE_INFO &file) { return file.key.get() == &key; });
}

uint32_t HAFS_OpenFile(int device, const HAFS_TEXT *path, unsigned long flags, void **file)
{
    return Export("HAFS_OpenFile", [&] {
        if (file)
            *file = nullptr;
        Require(device != -1 && path && file, HAFS_INVALID_PARAMETER);
        const std::u16string name = IN_CheckHAFileName(UnitsOf(path).c_str());
        Require(flags == HAFS_OPEN_EXISTING || flags == HAFS_OPEN_READ_ONLY ||
                    flags == HAFS_OPEN_CREATE,
                HAFS_INVALID_PARAMETER);
        *file = OpenFiles().Add(
            std::make_shared<HAFS_FILE_INFO>(OpenHiddenFile(ConnectionOf(device), name, flags)));
    });
}

uint32_t HAFS_CloseFile(void *file)
{
    return Export("HAFS_CloseFile", [&] {
        const uint32_t result = ResultOf(HAFS_OUT_OF_MEMORY, HAFS_UNKNOWN_ERROR,
                                         [&] { FileOf(file)->IN_Flush_File_Len(); });
        if (result != HAFS_PIN_NOT_VERIFIED) // else it can be closed after the next login
            OpenFiles().Remove(file);
        Check(result);
    });
}

uint32_t HAFS_ReadFile(void *file, uint8_t *data, unsigned long length, unsigned long *done)
{
    return Export("HAFS_ReadFile", [&] {
        Require(data && done, HAFS_INVALID_PARAMETER);
        *done = 0;
        const auto most = static_cast<uint32_t>(std::min<unsigned long>(length, kMostBytes));
        *done = FileOf(file)->ReadFile(data, most);
    });
}

uint32_t HAFS_WriteFile(void *file, uint8_t *data, unsigned long length, unsigned long *done)
{
    return Export("HAFS_WriteFile", [&] {
        Require(data && done && length > 0, HAFS_INVALID_PARAMETER);
        *done = 0;
        const std::shared_ptr<HAFS_FILE_INFO> written = FileOf(file);
        Require(!written->isReadOnly, HAFS_FILE_READ_ONLY);
        const uint32_t room = kMostBytes - written->dwByteOffset;
        const auto cut = static_cast<uint32_t>(std::min<unsigned long>(length, room));
        if (cut > 0)
            written->WriteFile(data, cut);
        *done = cut;
        Require(cut == length, HAFS_NO_SPACE);
    });
}

uint32_t HAFS_SetFilePos(void *file, unsigned long mode, int offset)
{
    return Export("HAFS_SetFilePos", [&] {
        const std::shared_ptr<HAFS_FILE_INFO> moved = FileOf(file);
        moved->KeepUp();
        moved->dwByteOffset = PositionAfter(*moved, mode, offset);
    });
}

#ifndef _WIN32
uint32_t HAFS_SetFilePosEx(void *file, uint32_t position)
{
    return Export("HAFS_SetFilePosEx", [&] {
        const std::shared_ptr<HAFS_FILE_INFO> moved = FileOf(file);
        Require(position < kMostBytes, HAFS_INVALID_PARAMETER);
        moved->KeepUp();
        moved->dwByteOffset = position;
    });
}
#endif

uint32_t HAFS_Truncate(void *file, unsigned long length)
{
    return Export("HAFS_Truncate", [&] {
        const std::shared_ptr<HAFS_FILE_INFO> cut = FileOf(file);
        Require(!cut->isReadOnly, HAFS_FILE_READ_ONLY);
        Require(length < kMostBytes, HAFS_INVALID_PARAMETER);
        cut->Truncate(static_cast<uint32_t>(length));
    });
}

uint32_t HAFS_GetFileLength(void *file, unsigned long *length)
{
    return Export("HAFS_GetFileLength", [&] {
        Require(length != nullptr, HAFS_INVALID_PARAMETER);
        *length = FileOf(file)->dwFileLength;
    });
}

uint32_t HAFS_DeleteFile(int device, const HAFS_TEXT *path)
{
    return Export("HAFS_DeleteFile", [&] {
        Require(device != -1 && path, HAFS_INVALID_PARAMETER);
        const std::u16string name = IN_CheckHAFileName(UnitsOf(path).c_str());
        Volume volume(ConnectionOf(device));
        const DirectoryEntry entry = FindEntry(volume, name);
        Require(!entry.IsDirectory() || IsDirEmpty(volume, entry.data.dwFirstCluster),
                HAFS_DIR_NOT_EMPTY);
        DeleteEntry(volume, entry);
    });
}

uint32_t HAFS_RenameFile(int device, const HAFS_TEXT *oldPath, const HAFS_TEXT *newPath)
{
    return Export("HAFS_RenameFile", [&] {
        Require(device != -1 && oldPath && newPath, HAFS_INVALID_PARAMETER);
        const SplitName from = HAFsDetachPath(CheckDirectoryName(UnitsOf(oldPath).c_str())),
                        to = HAFsDetachPath(CheckDirectoryName(UnitsOf(newPath).c_str()));
        Require(from.directory == to.directory, HAFS_INVALID_PARAMETER);
        Volume volume(ConnectionOf(device));
        const uint32_t directory = GetDirStartCluster(volume, from.directory);
        const DirectoryEntry entry = GetDirEntry(volume, directory, from.name);
        Require(!HasEntry(volume, directory, to.name), HAFS_FILE_EXISTS);
        if (to.name.size() > from.name.size()) {
            const size_t more = from.directory.size() + to.name.size() - from.name.size();
            for (const EntryInTree &below : GetTree(volume, entry))
                Require(more + below.pathLength <= kLongestName, HAFS_NAME_TOO_LONG);
        }
        AddFileEntry(volume, directory, to.name, entry.data);
        SetFileInvalid(volume, entry);
        volume.Commit(directory, ClusterTable::Anchor::Last);
    });
}
