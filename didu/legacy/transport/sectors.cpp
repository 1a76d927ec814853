#include "didu/legacy/transport/didu_sc.h"
#include "didu/legacy/transport/open_keys.h"
#include "didu/legacy/transport/scsi.h"
#include "didu/shared/hafs_codes.h"

namespace
{

constexpr unsigned kTimeoutMs = 10000;
constexpr size_t kSectorBlock = 9;

// Keys of type 3 count sectors, others units of 8 of them.
bool MakeBlock(uint64_t deviceType, bool writes, uint64_t sector, size_t length,
               uint8_t block[kSectorBlock])
{
    const bool countsSectors = deviceType == 3;
    const uint64_t position = countsSectors ? sector : sector / 8;
    const size_t unit = countsSectors ? 512 : 4096, number = length / unit;
    if ((!countsSectors && sector % 8 != 0) || length % unit != 0 || position > UINT32_MAX ||
        number > UINT16_MAX)
        return false;
    uint8_t *at = block;
    *at++ = 0xFF;
    if (countsSectors) {
        *at++ = writes ? 0x07 : 0x08;
    } else {
        *at++ = 0x10;
        *at++ = writes ? 0x2A : 0x28;
    }
    for (int shift = 24; shift >= 0; shift -= 8)
        *at++ = static_cast<uint8_t>(position >> shift);
    if (countsSectors)
        *at++ = 0;
    *at++ = static_cast<uint8_t>(number >> 8);
    *at++ = static_cast<uint8_t>(number);
    return true;
}

unsigned long Move(int handle, uint64_t sector, uint8_t *data, size_t length, bool writes)
{
    const std::shared_ptr<OpenKey> key = GetDevHandleInfo(handle);
    if (!key)
        return HAFS_UNKNOWN_ERROR;
    if (key->Device().ulProtocolType != kScsiNode)
        return HAFS_DEV_OP_ERROR;
    uint8_t block[kSectorBlock];
    if (!MakeBlock(key->Device().ulDevType, writes, sector, length, block))
        return HAFS_INVALID_PARAMETER;
    const OpenKey::Turn turn(*key);
    if (turn.Result() != HAFS_SUCCESS)
        return turn.Result();
    ScsiTransfer transfer{writes, data, length, kTimeoutMs};
    const unsigned long result = ExchangeScsi(key->Device().node, block, sizeof block, transfer);
    return result == 0 && transfer.moved == length ? HAFS_SUCCESS : HAFS_DEV_OP_ERROR;
}

} // namespace

unsigned long DIduHAReadData(int hDevice, unsigned long ulPageIndex, unsigned long ulReadLen,
                             unsigned char *pbOutData, unsigned long *pulOutDataLen)
{
    if (!pbOutData || !pulOutDataLen)
        return HAFS_INVALID_PARAMETER;
    const unsigned long result = Move(hDevice, ulPageIndex, pbOutData, ulReadLen, false);
    if (result == HAFS_SUCCESS)
        *pulOutDataLen = ulReadLen;
    return result;
}

unsigned long DIduHAWriteData(int hDevice, unsigned long ulPageIndex, unsigned char *pbInData,
                              unsigned long ulInDataLen)
{
    if (!pbInData)
        return HAFS_INVALID_PARAMETER;
    return Move(hDevice, ulPageIndex, pbInData, ulInDataLen, true);
}
