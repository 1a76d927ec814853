#include "didu/hafs/command_channel.h"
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
unsigned long SendPath(int number, uint16_t code, const char16_t *path,
                       const Payload &before = Payload())
{
    const DevicePointer device = get_device(number);
    if (!device || !path)
        return HAFS_INVALID_PARAMETER;
    Payload payload;
    payload.Bytes(before.Data(), before.Size());
    if (!build_path_payload(path, payload))
        return HAFS_NAME_TOO_LONG;
    return Send(*device, code, payload);
}

unsigned long Rename(int number, const char16_t *oldPath, const char16_t *newPath)
{
    const DevicePointer device = get_device(number);
    if (!device || !oldPath || !newPath)
        return HAFS_INVALID_PARAMETER;
    Payload payload;
    if (!build_path_payload(oldPath, payload) || !build_path_payload(newPath, payload))
        return HAFS_NAME_TOO_LONG;
    return Send(*device, kRename, payload);
}

bool IsSeparator(char16_t unit)
{
    return unit == u'/' || unit == u'\\';
}

// Each level once, from the top. Only the last one's result counts: the others may well exist.
unsigned long CreateLevels(int device, const char16_t *path)
{
    if (!get_device(device) || !path)
        return HAFS_INVALID_PARAMETER;
    Payload tooLong;
    if (!build_path_payload(path, tooLong))
        return HAFS_NAME_TOO_LONG;
    std::u16string whole = path;
    while (whole.size() > 1 && IsSeparator(whole.back()))
        whole.pop_back();
    for (size_t end = 1; end < whole.size(); ++end)
        if (IsSeparator(whole[end]) && !IsSeparator(whole[end - 1]))
            SendPath(device, kCreateDirectory, whole.substr(0, end).c_str());
    return SendPath(device, kCreateDirectory, whole.c_str());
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

unsigned long FindFirst(int number, const char16_t *pattern, HAFS_FIND *find, HAFS_FIND_DATA *entry)
{
    const DevicePointer device = get_device(number);
    if (!device || !pattern || !find || !entry)
        return HAFS_INVALID_PARAMETER;
    *find = nullptr;
    Payload payload;
    if (!build_path_payload(pattern, payload))
        return HAFS_NAME_TOO_LONG;
    const KeyTurn turn(device->transport, kFindFirst, payload.Data(), payload.Size());
    if (turn.Refusal() != 0)
        return arb_to_hafs_err(turn.Refusal());
    Answer<782> answer;
    const unsigned long result = Send(*device, kFindFirst, payload, answer);
    if (result != HAFS_SUCCESS)
        return result;
    if (answer.length < 4)
        return HAFS_DEV_OP_ERROR;
    const uint32_t listing = read_le32(answer.bytes);
    const bool isEntry = decode_find_entry(answer.bytes + 4, answer.length - 4, *entry);
    if (isEntry)
        *find = MakeHandle(OpenFinds(), device, listing);
    if (*find)
        return HAFS_SUCCESS;
    Send(*device, kFindClose, Payload().Number(listing));
    return isEntry ? HAFS_OUT_OF_MEMORY : HAFS_DEV_OP_ERROR;
}

unsigned long FindNext(HAFS_FIND handle, HAFS_FIND_DATA *entry)
{
    const auto find = OpenFinds().Find(handle);
    if (!find || !entry)
        return HAFS_INVALID_PARAMETER;
    if (find->listed == kMostEntries)
        return HAFS_UNKNOWN_ERROR;
    Answer<778> answer;
    const unsigned long result = SendOn(*find, kFindNext, Payload().Number(find->number), answer);
    if (result != HAFS_SUCCESS)
        return result;
    ++find->listed;
    return decode_find_entry(answer.bytes, answer.length, *entry) ? HAFS_SUCCESS
                                                                  : HAFS_DEV_OP_ERROR;
}

} // namespace

unsigned long HAFS_DeleteFile(int device, const HAFS_CHAR *path)
{
    hafs_flow_enter("DeleteFile", device);
    return hafs_flow_ret("DeleteFile", SendPath(device, kDeleteFile, path));
}

unsigned long HAFS_RenameFile(int device, const HAFS_CHAR *oldPath, const HAFS_CHAR *newPath)
{
    hafs_flow_enter("RenameFile", device);
    return hafs_flow_ret("RenameFile", Rename(device, oldPath, newPath));
}

unsigned long HAFS_CreateDir(int device, const HAFS_CHAR *path)
{
    hafs_flow_enter("CreateDir", device);
    return hafs_flow_ret("CreateDir", SendPath(device, kCreateDirectory, path));
}

unsigned long HAFS_CreateDirEx(int device, const HAFS_CHAR *path)
{
    hafs_flow_enter("CreateDirEx", device);
    return hafs_flow_ret("CreateDirEx", CreateLevels(device, path));
}

unsigned long HAFS_DeleteDir(int device, const HAFS_CHAR *path, unsigned long flag)
{
    hafs_flow_enter("DeleteDir", device);
    Payload flags;
    flags.Number(static_cast<uint32_t>(flag));
    return hafs_flow_ret("DeleteDir", SendPath(device, kDeleteDirectory, path, flags));
}

unsigned long HAFS_FindFirstFile(int device, const HAFS_CHAR *pattern, HAFS_FIND *find,
                                 HAFS_FIND_DATA *entry)
{
    hafs_flow_enter("FindFirstFile", device);
    return hafs_flow_ret("FindFirstFile", FindFirst(device, pattern, find, entry));
}

unsigned long HAFS_FindNextFile(HAFS_FIND find, HAFS_FIND_DATA *entry)
{
    hafs_flow_enter("FindNextFile", find);
    return hafs_flow_ret("FindNextFile", FindNext(find, entry));
}

unsigned long HAFS_FindClose(HAFS_FIND handle)
{
    hafs_flow_enter("FindClose", handle);
    const auto find = OpenFinds().Remove(handle);
    if (!find)
        return hafs_flow_ret("FindClose", HAFS_INVALID_PARAMETER);
    return hafs_flow_ret("FindClose", SendOn(*find, kFindClose, Payload().Number(find->number)));
}
