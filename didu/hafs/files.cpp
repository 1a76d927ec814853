#include "didu/hafs/export.h"
#include "didu/hafs/hafs.h"
#include "didu/hafs/key_command.h"
#include "didu/hafs/open_objects.h"
#include "didu/shared/hafs_commands.h"

#include <cstdint>

namespace
{

using namespace hafs_commands;

void Open(int number, const char16_t *path, unsigned long flags, HAFS_FILE *handle)
{
    const DevicePointer device = get_device(number);
    Require(path && handle, HAFS_INVALID_PARAMETER);
    *handle = nullptr;
    Payload payload;
    payload.Number(static_cast<uint32_t>(flags));
    build_path_payload(path, payload);
    const KeyTurn turn(device->transport, kOpenFile, payload.Data(), payload.Size());
    if (turn.Refusal() != 0)
        Fail(arb_to_hafs_err(turn.Refusal()));
    Answer<8> answer;
    Check(Send(*device, kOpenFile, payload, answer));
    Require(answer.IsWhole(), HAFS_DEV_OP_ERROR);

    const uint32_t fileNumber = read_le32(answer.bytes);
    *handle = MakeHandle(OpenFiles(), device, fileNumber);
    if (!*handle) {
        Send(*device, kCloseFile, Payload().Number(fileNumber));
        Fail(HAFS_OUT_OF_MEMORY);
    }
    if (debug_log_level() > 1)
        debug_log_msg("HAFS", "OpenFile: rv=0 hFile=%p fw_handle=%u fileSize=%u", *handle,
                      fileNumber, read_le32(answer.bytes + 4));
}

// Positions have 32 bits, and a move may go back.
bool FitsTheKey(unsigned long mode, int64_t offset)
{
    return offset >= INT32_MIN && offset <= (mode == HAFS_FROM_START ? UINT32_MAX : INT32_MAX);
}

void SetPosition(HAFS_FILE handle, unsigned long mode, long offset)
{
    const auto file = OpenFiles().Find(handle);
    Require(file && mode <= UINT8_MAX && FitsTheKey(mode, offset), HAFS_INVALID_PARAMETER);
    const uint32_t moved = static_cast<uint32_t>(offset);
    Payload payload;
    payload.Number(file->number).Byte(static_cast<uint8_t>(mode)).Number(moved);
    Answer<4> answer;
    bool answerLost = false;
    const unsigned long result = SendOn(*file, kSetPosition, payload, answer, &answerLost);
    file->isKeyAstray |= answerLost;
    Check(result);
    if (answer.IsWhole())
        file->offset = read_le32(answer.bytes);
    else if (mode == HAFS_FROM_START)
        file->offset = moved;
    else if (mode == HAFS_FROM_HERE)
        file->offset += moved;
    file->isKeyAstray = false;
    debug_log_msg("HAFS", "SetFilePos: rv=0x%08lX new_offset=%u", result, file->offset);
}

} // namespace

unsigned long HAFS_OpenFile(int device, const HAFS_CHAR *path, unsigned long flags, HAFS_FILE *file)
{
    debug_log_msg("HAFS", "OpenFile: hDevice=%d flags=0x%lX", device, flags);
    return Export("OpenFile", [&] { Open(device, path, flags, file); });
}

unsigned long HAFS_CloseFile(HAFS_FILE handle)
{
    return Export("CloseFile", handle, [&] {
        const auto file = OpenFiles().Remove(handle);
        Require(file != nullptr, HAFS_INVALID_PARAMETER);
        Check(SendOn(*file, kCloseFile, Payload().Number(file->number)));
    });
}

unsigned long HAFS_SetFilePos(HAFS_FILE file, unsigned long mode, long offset)
{
    return Export("SetFilePos", file, [&] { SetPosition(file, mode, offset); });
}

unsigned long HAFS_SetFilePosEx(HAFS_FILE file, unsigned long position)
{
    if (position > UINT32_MAX)
        return hafs_flow_ret("SetFilePosEx", HAFS_INVALID_PARAMETER);
    return HAFS_SetFilePos(file, HAFS_FROM_START, static_cast<long>(position));
}

unsigned long HAFS_Truncate(HAFS_FILE handle, unsigned long length)
{
    return Export("Truncate", handle, [&] {
        const auto file = OpenFiles().Find(handle);
        Require(file && length <= UINT32_MAX, HAFS_INVALID_PARAMETER);
        Payload payload;
        payload.Number(file->number).Number(static_cast<uint32_t>(length));
        Check(SendOn(*file, kTruncate, payload));
    });
}

unsigned long HAFS_GetFileLength(HAFS_FILE handle, unsigned long *length)
{
    return Export("GetFileLength", handle, [&] {
        const auto file = OpenFiles().Find(handle);
        Require(file && length, HAFS_INVALID_PARAMETER);
        Answer<4> answer;
        Check(SendOn(*file, kFileLength, Payload().Number(file->number), answer));
        Require(answer.IsWhole(), HAFS_DEV_OP_ERROR);
        *length = read_le32(answer.bytes);
    });
}
