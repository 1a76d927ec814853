#include "didu/hafs/command_channel.h"
#include "didu/hafs/hafs.h"
#include "didu/hafs/key_command.h"
#include "didu/shared/hafs_commands.h"

#include <cstring>

namespace
{

// A number of bytes that every key has, such as its flash id.
template <size_t Length>
unsigned long ReadBytes(int number, uint16_t code, unsigned char *buffer, unsigned long *length)
{
    const DevicePointer device = get_device(number);
    if (!device || !length)
        return HAFS_INVALID_PARAMETER;
    if (!buffer || *length < Length) {
        *length = Length;
        return buffer ? HAFS_BUFFER_TOO_SMALL : HAFS_SUCCESS;
    }
    Answer<Length> answer;
    const unsigned long result = Send(*device, code, Payload(), answer);
    if (result == HAFS_SUCCESS) {
        memcpy(buffer, answer.bytes, answer.length);
        *length = static_cast<unsigned long>(answer.length);
    }
    return result;
}

unsigned long ReadNumber(int number, uint16_t code, unsigned long *value)
{
    const DevicePointer device = get_device(number);
    if (!device || !value)
        return HAFS_INVALID_PARAMETER;
    Answer<4> answer;
    const unsigned long result = Send(*device, code, Payload(), answer);
    if (result != HAFS_SUCCESS)
        return result;
    if (!answer.IsWhole())
        return HAFS_DEV_OP_ERROR;
    *value = read_le32(answer.bytes);
    return HAFS_SUCCESS;
}

unsigned long ReadSerialNumber(int number, char *buffer, unsigned long capacity)
{
    const DevicePointer device = get_device(number);
    if (!device || !buffer || capacity == 0)
        return HAFS_INVALID_PARAMETER;
    Answer<64> answer;
    const unsigned long result = Send(*device, hafs_commands::kSerialNumber, Payload(), answer);
    if (result != HAFS_SUCCESS)
        return result;
    const size_t length = answer.length > 0 ? answer.bytes[0] : 0;
    if (answer.length < length + 1)
        return HAFS_DEV_OP_ERROR;
    if (length >= capacity)
        return HAFS_BUFFER_TOO_SMALL;
    memcpy(buffer, answer.bytes + 1, length);
    buffer[length] = 0;
    return HAFS_SUCCESS;
}

} // namespace

unsigned long HAFS_GetFirmwareVer(int device, unsigned char *buffer, unsigned long *length)
{
    hafs_flow_enter("GetFirmwareVer", device);
    return hafs_flow_ret("GetFirmwareVer",
                         ReadBytes<8>(device, hafs_commands::kFirmwareVersion, buffer, length));
}

unsigned long HAFS_GetFlashID(int device, unsigned char *buffer, unsigned long *length)
{
    hafs_flow_enter("GetFlashID", device);
    return hafs_flow_ret("GetFlashID",
                         ReadBytes<16>(device, hafs_commands::kFlashId, buffer, length));
}

unsigned long HAFS_GetDevSN(int device, char *buffer, unsigned long length)
{
    hafs_flow_enter("GetDevSN", device);
    return hafs_flow_ret("GetDevSN", ReadSerialNumber(device, buffer, length));
}

unsigned long HAFS_GetTotalSize(int device, unsigned long *kibibytes)
{
    hafs_flow_enter("GetTotalSize", device);
    return hafs_flow_ret("GetTotalSize", ReadNumber(device, hafs_commands::kTotalSize, kibibytes));
}

unsigned long HAFS_GetFreeSize(int device, unsigned long *kibibytes)
{
    hafs_flow_enter("GetFreeSize", device);
    return hafs_flow_ret("GetFreeSize", ReadNumber(device, hafs_commands::kFreeSize, kibibytes));
}

unsigned long HAFS_GetBlockSize(int device, unsigned long *bytes)
{
    hafs_flow_enter("GetBlockSize", device);
    return hafs_flow_ret("GetBlockSize", ReadNumber(device, hafs_commands::kBlockSize, bytes));
}
