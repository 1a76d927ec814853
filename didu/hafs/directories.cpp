#include "didu/hafs/export.h"
#include "didu/hafs/hafs.h"
#include "didu/hafs/key_command.h"
#include "didu/hafs/open_objects.h"
#include "didu/shared/hafs_commands.h"
#include "didu/shared/utf_text.h"

#include <string>

namespace
{

using namespace hafs_commands;

constexpr uint32_t kMostEntries = 1000000; // of a listing: a damaged key may have one without end

// Commands whose payload is a path, perhaps after a number.
void SendPath(int number, uint16_t code, const char16_t *path, const Payload &before = Payload())
{
    const DevicePointer device = get_device(number);
    Require(path, HAFS_INVALID_PARAMETER);
    Payload payload;
    payload.Bytes(before.Data(), before.Size());
    build_path_payload(path, payload);
    Check(Send(*device, code, payload));
}

bool IsSeparator(char16_t unit)
{
    return unit == u'/' || unit == u'\\';
}

// Each level once, from the top. Only the last one's result counts: the others may well exist.
void CreateLevels(int number, const char16_t *path)
{
    const DevicePointer device = get_device(number);
    Require(path, HAFS_INVALID_PARAMETER);
    Payload tooLong;
    build_path_payload(path, tooLong);
    std::u16string whole = path;
    while (whole.size() > 1 && IsSeparator(whole.back()))
        whole.pop_back();
    for (size_t end = 1; end < whole.size(); ++end)
        if (IsSeparator(whole[end]) && !IsSeparator(whole[end - 1])) {
            Payload level;
            build_path_payload(whole.substr(0, end).c_str(), level);
            Send(*device, kCreateDirectory, level);
        }
    SendPath(number, kCreateDirectory, whole.c_str());
}

// An entry as the key sends it. A name that can't be kept becomes an empty one.
bool decode_find_entry(const uint8_t *bytes, size_t length, HAFS_FIND_DATA &entry)
{
    const size_t fixedPart = 10;
    if (length < fixedPart)
        return false;
    const size_t nameLength = bytes[8] | size_t(bytes[9]) << 8;
    if (length < fixedPart + nameLength)
        return false;
    entry = {};
    entry.ulFileAttributes = read_le32(bytes);
    entry.ulFileSize = read_le32(bytes + 4);
    const char *name = reinterpret_cast<const char *>(bytes + fixedPart);
    if (utf8_to_utf16(name, nameLength, entry.szFullFileName, HAFS_MAX_NAME) < 0)
        entry.szFullFileName[0] = 0;
    return true;
}

void FindFirst(int number, const char16_t *pattern, HAFS_FIND *find, HAFS_FIND_DATA *entry)
{
    const DevicePointer device = get_device(number);
    Require(pattern && find && entry, HAFS_INVALID_PARAMETER);
    *find = nullptr;
    Payload payload;
    build_path_payload(pattern, payload);
    const KeyTurn turn(device->transport, kFindFirst, payload.Data(), payload.Size());
    if (turn.Refusal() != 0)
        Fail(arb_to_hafs_err(turn.Refusal()));
    Answer<782> answer;
    Check(Send(*device, kFindFirst, payload, answer));
    Require(answer.length >= 4, HAFS_DEV_OP_ERROR);
    const uint32_t listing = read_le32(answer.bytes);
    const bool isEntry = decode_find_entry(answer.bytes + 4, answer.length - 4, *entry);
    if (isEntry)
        *find = MakeHandle(OpenFinds(), device, listing);
    if (*find)
        return;
    Send(*device, kFindClose, Payload().Number(listing));
    Fail(isEntry ? HAFS_OUT_OF_MEMORY : HAFS_DEV_OP_ERROR);
}

void FindNext(HAFS_FIND handle, HAFS_FIND_DATA *entry)
{
    const auto find = OpenFinds().Find(handle);
    Require(find && entry, HAFS_INVALID_PARAMETER);
    Require(find->listed < kMostEntries, HAFS_UNKNOWN_ERROR);
    Answer<778> answer;
    Check(SendOn(*find, kFindNext, Payload().Number(find->number), answer));
    ++find->listed;
    Require(decode_find_entry(answer.bytes, answer.length, *entry), HAFS_DEV_OP_ERROR);
}

} // namespace

unsigned long HAFS_DeleteFile(int device, const HAFS_CHAR *path)
{
    return Export("DeleteFile", device, [&] { SendPath(device, kDeleteFile, path); });
}

unsigned long HAFS_RenameFile(int number, const HAFS_CHAR *oldPath, const HAFS_CHAR *newPath)
{
    return Export("RenameFile", number, [&] {
        const DevicePointer device = get_device(number);
        Require(oldPath && newPath, HAFS_INVALID_PARAMETER);
        Payload payload;
        build_path_payload(oldPath, payload);
        build_path_payload(newPath, payload);
        Check(Send(*device, kRename, payload));
    });
}

unsigned long HAFS_CreateDir(int device, const HAFS_CHAR *path)
{
    return Export("CreateDir", device, [&] { SendPath(device, kCreateDirectory, path); });
}

unsigned long HAFS_CreateDirEx(int device, const HAFS_CHAR *path)
{
    return Export("CreateDirEx", device, [&] { CreateLevels(device, path); });
}

unsigned long HAFS_DeleteDir(int device, const HAFS_CHAR *path, unsigned long flag)
{
    return Export("DeleteDir", device, [&] {
        SendPath(device, kDeleteDirectory, path, Payload().Number(static_cast<uint32_t>(flag)));
    });
}

unsigned long HAFS_FindFirstFile(int device, const HAFS_CHAR *pattern, HAFS_FIND *find,
                                 HAFS_FIND_DATA *entry)
{
    return Export("FindFirstFile", device, [&] { FindFirst(device, pattern, find, entry); });
}

unsigned long HAFS_FindNextFile(HAFS_FIND find, HAFS_FIND_DATA *entry)
{
    return Export("FindNextFile", find, [&] { FindNext(find, entry); });
}

unsigned long HAFS_FindClose(HAFS_FIND handle)
{
    return Export("FindClose", handle, [&] {
        const auto find = OpenFinds().Remove(handle);
        Require(find != nullptr, HAFS_INVALID_PARAMETER);
        Check(SendOn(*find, kFindClose, Payload().Number(find->number)));
    });
}
