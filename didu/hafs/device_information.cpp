#include "didu/hafs/export.h"
#include "didu/hafs/hafs.h"
#include "didu/hafs/key_command.h"
#include "didu/shared/hafs_commands.h"

#include <cstring>

namespace
{

// A number of bytes that every key has, such as its flash id.
template <size_t Length>
unsigned long ReadBytes(const char *function, int number, uint16_t code, unsigned char *buffer,
                        unsigned long *length)
{
    return Export(function, number, [&] {
        const DevicePointer device = get_device(number);
        Require(length, HAFS_INVALID_PARAMETER);
        if (!buffer || *length < Length) {
            *length = Length;
            return Require(!buffer, HAFS_BUFFER_TOO_SMALL);
        }
        Answer<Length> answer;
        Check(Send(*device, code, Payload(), answer));
        memcpy(buffer, answer.bytes, answer.length);
        *length = static_cast<unsigned long>(answer.length);
    });
}

unsigned long ReadNumber(const char *function, int number, uint16_t code, unsigned long *value)
{
    return Export(function, number, [&] {
        const DevicePointer device = get_device(number);
        Require(value, HAFS_INVALID_PARAMETER);
        Answer<4> answer;
        Check(Send(*device, code, Payload(), answer));
        Require(answer.IsWhole(), HAFS_DEV_OP_ERROR);
        *value = read_le32(answer.bytes);
    });
}

} // namespace

unsigned long HAFS_GetFirmwareVer(int device, unsigned char *buffer, unsigned long *length)
{
    return ReadBytes<8>("GetFirmwareVer", device, hafs_commands::kFirmwareVersion, buffer, length);
}

unsigned long HAFS_GetFlashID(int device, unsigned char *buffer, unsigned long *length)
{
    return ReadBytes<16>("GetFlashID", device, hafs_commands::kFlashId, buffer, length);
}

unsigned long HAFS_GetDevSN(int number, char *buffer, unsigned long capacity)
{
    return Export("GetDevSN", number, [&] {
        const DevicePointer device = get_device(number);
        Require(buffer && capacity > 0, HAFS_INVALID_PARAMETER);
        Answer<64> answer;
        Check(Send(*device, hafs_commands::kSerialNumber, Payload(), answer));
        const size_t length = answer.length > 0 ? answer.bytes[0] : 0;
        Require(answer.length > length, HAFS_DEV_OP_ERROR);
        Require(length < capacity, HAFS_BUFFER_TOO_SMALL);
        memcpy(buffer, answer.bytes + 1, length);
        buffer[length] = 0;
    });
}

unsigned long HAFS_GetTotalSize(int device, unsigned long *kibibytes)
{
    return ReadNumber("GetTotalSize", device, hafs_commands::kTotalSize, kibibytes);
}

unsigned long HAFS_GetFreeSize(int device, unsigned long *kibibytes)
{
    return ReadNumber("GetFreeSize", device, hafs_commands::kFreeSize, kibibytes);
}

unsigned long HAFS_GetBlockSize(int device, unsigned long *bytes)
{
    return ReadNumber("GetBlockSize", device, hafs_commands::kBlockSize, bytes);
}
