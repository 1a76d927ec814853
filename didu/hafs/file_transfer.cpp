#include "didu/hafs/export.h"
#include "didu/hafs/hafs.h"
#include "didu/hafs/key_command.h"
#include "didu/hafs/open_objects.h"
#include "didu/shared/hafs_commands.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

// The content of a file goes through the key's bulk channel or, where that is missing, in commands.

namespace
{

using namespace hafs_commands;

constexpr uint32_t kBulkPiece = 65536;
constexpr uint32_t kCommandPiece = 4080;
constexpr uint32_t kTimeMs = 10000;
constexpr int kAttempts = 3;

// One call of HAFS_ReadFile or HAFS_WriteFile; it has one of the two buffers.
struct Transfer
{
    const char *name;
    hafs_file &file;
    uint8_t *target;
    const uint8_t *source;

    bool Reads() const { return target != nullptr; }
};

bool hafs_env_enabled(const char *variable)
{
    const char *value = getenv(variable);
    return value && *value && strcmp(value, "0") != 0;
}

bool UsesBulkChannel(const char *name, hafs_device &device)
{
    if (hafs_env_enabled("HAFS_DISABLE_BULK")) {
        device.bulk = hafs_device::Off;
        debug_log_msg("HAFS", "%s: bulk channel disabled by HAFS_DISABLE_BULK", name);
    } else if (device.bulk == hafs_device::NotProbed) {
        device.bulk =
            msc_bulk_supported(device.transport) == 1 ? hafs_device::On : hafs_device::Off;
        debug_log_msg("HAFS", "%s: bulk channel %s", name,
                      device.bulk == hafs_device::On ? "available" : "unavailable, fallback");
    }
    return device.bulk == hafs_device::On;
}

// Moves one piece at the file's offset. `moved` may be less than the length: then there is no more,
// or no more room.
unsigned long MoveByBulk(const Transfer &transfer, unsigned long at, uint32_t length,
                         uint32_t &moved)
{
    const hafs_file &file = transfer.file;
    msc_handle *transport = file.device->transport;
    const int result = transfer.Reads()
                           ? msc_bulk_read(transport, file.number, file.offset,
                                           transfer.target + at, length, &moved, kTimeMs)
                           : msc_bulk_write(transport, file.number, file.offset,
                                            transfer.source + at, length, &moved, kTimeMs);
    if (result == 0)
        return HAFS_SUCCESS;
    if (result < 0)
        return HAFS_DEV_OP_ERROR;
    // The channel doesn't tell why. A key that has restarted, for one, has closed the file.
    if (Send(*file.device, kFileLength, Payload().Number(file.number)) == HAFS_INVALID_FILE_HANDLE)
        return HAFS_INVALID_FILE_HANDLE;
    return transfer.Reads() ? HAFS_READ_FAILED : HAFS_WRITE_FAILED;
}

unsigned long SendPiece(const Transfer &transfer, unsigned long at, uint32_t length,
                        uint32_t &moved, bool &answerLost)
{
    Payload payload;
    payload.Number(transfer.file.number).Number(length);
    if (!transfer.Reads()) {
        payload.Bytes(transfer.source + at, length);
        Answer<4> answer;
        const unsigned long result =
            Send(*transfer.file.device, kWritePiece, payload, answer, &answerLost);
        moved = result == HAFS_SUCCESS && answer.IsWhole() ? read_le32(answer.bytes) : 0;
        return result;
    }

    Answer<4 + kCommandPiece> answer;
    const unsigned long result =
        Send(*transfer.file.device, kReadPiece, payload, answer, &answerLost);
    if (result != HAFS_SUCCESS)
        return result;
    if (answer.length < 4) {
        debug_log_msg("HAFS", "ReadFile: rv=HAFS_DEV_OP_ERROR (rsp_len=%zu)", answer.length);
        return HAFS_DEV_OP_ERROR;
    }
    moved = std::min({read_le32(answer.bytes), static_cast<uint32_t>(answer.length - 4), length});
    memcpy(transfer.target + at, answer.bytes + 4, moved);
    return HAFS_SUCCESS;
}

// Commands carry no position, the key moves its own. After a lost answer nobody knows where that
// is.
unsigned long BringKeyBack(hafs_file &file)
{
    Payload payload;
    payload.Number(file.number).Byte(kFromStart).Number(file.offset);
    const unsigned long result = Send(*file.device, kSetPosition, payload);
    file.isKeyAstray = result != HAFS_SUCCESS;
    return result;
}

unsigned long MoveByCommand(const Transfer &transfer, unsigned long at, uint32_t length,
                            uint32_t &moved)
{
    hafs_file &file = transfer.file;
    unsigned long result = HAFS_SUCCESS;
    for (int attempt = 0; attempt < kAttempts; ++attempt) {
        if (file.isKeyAstray && (result = BringKeyBack(file)) != HAFS_SUCCESS)
            return result;
        result = SendPiece(transfer, at, length, moved, file.isKeyAstray);
        if (!file.isKeyAstray)
            break;
    }
    return result;
}

unsigned long MovePieces(const Transfer &transfer, unsigned long length, unsigned long &done)
{
    hafs_file &file = transfer.file;
    const bool byBulk = UsesBulkChannel(transfer.name, *file.device);
    const unsigned long largestPiece = byBulk ? kBulkPiece : kCommandPiece;
    while (done < length) {
        // No file is longer than its positions can tell.
        const unsigned long room = UINT32_MAX - file.offset;
        const uint32_t piece = static_cast<uint32_t>(std::min({length - done, largestPiece, room}));
        uint32_t moved = 0;
        const unsigned long result = piece == 0 ? HAFS_SUCCESS
                                     : byBulk   ? MoveByBulk(transfer, done, piece, moved)
                                                : MoveByCommand(transfer, done, piece, moved);
        moved = std::min(moved, piece);
        done += moved;
        file.offset += moved;
        if (result != HAFS_SUCCESS)
            return result;
        if (moved < piece || piece == 0) {
            debug_log_msg("HAFS", "%s: short %s chunk=%u %s=%u total=%lu", transfer.name,
                          transfer.Reads() ? "read" : "write", piece,
                          transfer.Reads() ? "actual" : "written", moved, done);
            break;
        }
    }
    return HAFS_SUCCESS;
}

void Move(const Transfer &transfer, unsigned long length, unsigned long *done)
{
    Check(WorkOn(
        transfer.file, [&] { return MovePieces(transfer, length, *done); }, kTimeMs));
}

} // namespace

unsigned long HAFS_ReadFile(HAFS_FILE handle, void *buffer, unsigned long length,
                            unsigned long *done)
{
    return Export("ReadFile", handle, [&] {
        const auto file = OpenFiles().Find(handle);
        Require(file && buffer && done, HAFS_INVALID_PARAMETER);
        *done = 0;
        if (length > 0)
            Move({"ReadFile", *file, static_cast<uint8_t *>(buffer), nullptr}, length, done);
    });
}

unsigned long HAFS_ReadFileEx(HAFS_FILE file, void *buffer, unsigned long length,
                              unsigned long *done)
{
    return HAFS_ReadFile(file, buffer, length, done);
}

unsigned long HAFS_WriteFile(HAFS_FILE handle, const void *data, unsigned long length,
                             unsigned long *done)
{
    return Export("WriteFile", handle, [&] {
        const auto file = OpenFiles().Find(handle);
        Require(file && data && done, HAFS_INVALID_PARAMETER);
        *done = 0;
        Require(length > 0, HAFS_DATA_LENGTH_ERROR);
        Move({"WriteFile", *file, nullptr, static_cast<const uint8_t *>(data)}, length, done);
    });
}
