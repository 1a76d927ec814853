#include "didu/hafs/command_channel.h"
#include "didu/hafs/hafs.h"
#include "didu/hafs/key_command.h"
#include "didu/hafs/open_objects.h"
#include "didu/shared/hafs_commands.h"

#include <cstdint>

namespace
{

using namespace hafs_commands;

unsigned long Open(int number, const char16_t *path, unsigned long flags, HAFS_FILE *handle)
{
    const DevicePointer device = get_device(number);
    if (!device || !path || !handle)
        return HAFS_INVALID_PARAMETER;
    *handle = nullptr;
    Payload payload;
    payload.Number(static_cast<uint32_t>(flags));
    if (!build_path_payload(path, payload))
        return HAFS_NAME_TOO_LONG;
    const KeyTurn turn(device->transport, kOpenFile, payload.Data(), payload.Size());
    if (turn.Refusal() != 0)
        return arb_to_hafs_err(turn.Refusal());
    Answer<8> answer;
    const unsigned long result = Send(*device, kOpenFile, payload, answer);
    if (result != HAFS_SUCCESS)
        return result;
    if (!answer.IsWhole())
        return HAFS_DEV_OP_ERROR;

    const uint32_t fileNumber = read_le32(answer.bytes);
    *handle = MakeHandle(OpenFiles(), device, fileNumber);
    if (!*handle) {
        Send(*device, kCloseFile, Payload().Number(fileNumber));
        return HAFS_OUT_OF_MEMORY;
    }
    if (debug_log_level() > 1)
        debug_log_msg("HAFS", "OpenFile: rv=0 hFile=%p fw_handle=%u fileSize=%u", *handle,
                      fileNumber, read_le32(answer.bytes + 4));
    return HAFS_SUCCESS;
}

// Positions have 32 bits, and a move may go back.
bool FitsTheKey(unsigned long mode, int64_t offset)
{
    return offset >= INT32_MIN && offset <= (mode == HAFS_FROM_START ? UINT32_MAX : INT32_MAX);
}

unsigned long SetPosition(HAFS_FILE handle, unsigned long mode, long offset)
{
    const auto file = OpenFiles().Find(handle);
    if (!file || mode > UINT8_MAX || !FitsTheKey(mode, offset))
        return HAFS_INVALID_PARAMETER;
    const uint32_t moved = static_cast<uint32_t>(offset);
    Payload payload;
    payload.Number(file->number).Byte(static_cast<uint8_t>(mode)).Number(moved);
    Answer<4> answer;
    bool answerLost = false;
    const unsigned long result = SendOn(*file, kSetPosition, payload, answer, &answerLost);
    file->isKeyAstray |= answerLost;
    if (result != HAFS_SUCCESS)
        return result;
    if (answer.IsWhole())
        file->offset = read_le32(answer.bytes);
    else if (mode == HAFS_FROM_START)
        file->offset = moved;
    else if (mode == HAFS_FROM_HERE)
        file->offset += moved;
    file->isKeyAstray = false;
    debug_log_msg("HAFS", "SetFilePos: rv=0x%08lX new_offset=%u", result, file->offset);
    return result;
}

unsigned long Length(HAFS_FILE handle, unsigned long *length)
{
    const auto file = OpenFiles().Find(handle);
    if (!file || !length)
        return HAFS_INVALID_PARAMETER;
    Answer<4> answer;
    const unsigned long result = SendOn(*file, kFileLength, Payload().Number(file->number), answer);
    if (result != HAFS_SUCCESS)
        return result;
    if (!answer.IsWhole())
        return HAFS_DEV_OP_ERROR;
    *length = read_le32(answer.bytes);
    return HAFS_SUCCESS;
}

} // namespace

unsigned long HAFS_OpenFile(int device, const HAFS_CHAR *path, unsigned long flags, HAFS_FILE *file)
{
    debug_log_msg("HAFS", "OpenFile: hDevice=%d flags=0x%lX", device, flags);
    return hafs_flow_ret("OpenFile", Open(device, path, flags, file));
}

unsigned long HAFS_CloseFile(HAFS_FILE handle)
{
    hafs_flow_enter("CloseFile", handle);
    const auto file = OpenFiles().Remove(handle);
    if (!file)
        return hafs_flow_ret("CloseFile", HAFS_INVALID_PARAMETER);
    return hafs_flow_ret("CloseFile", SendOn(*file, kCloseFile, Payload().Number(file->number)));
}

unsigned long HAFS_SetFilePos(HAFS_FILE file, unsigned long mode, long offset)
{
    hafs_flow_enter("SetFilePos", file);
    return hafs_flow_ret("SetFilePos", SetPosition(file, mode, offset));
}

unsigned long HAFS_SetFilePosEx(HAFS_FILE file, unsigned long position)
{
    if (position > UINT32_MAX)
        return hafs_flow_ret("SetFilePosEx", HAFS_INVALID_PARAMETER);
    return HAFS_SetFilePos(file, HAFS_FROM_START, static_cast<long>(position));
}

unsigned long HAFS_Truncate(HAFS_FILE handle, unsigned long length)
{
    hafs_flow_enter("Truncate", handle);
    const auto file = OpenFiles().Find(handle);
    if (!file || length > UINT32_MAX)
        return hafs_flow_ret("Truncate", HAFS_INVALID_PARAMETER);
    Payload payload;
    payload.Number(file->number).Number(static_cast<uint32_t>(length));
    return hafs_flow_ret("Truncate", SendOn(*file, kTruncate, payload));
}

unsigned long HAFS_GetFileLength(HAFS_FILE file, unsigned long *length)
{
    hafs_flow_enter("GetFileLength", file);
    return hafs_flow_ret("GetFileLength", Length(file, length));
}
