#include "didu/legacy/transport/scsi.h"

#include "didu/shared/without_signals.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <scsi/sg.h>
#include <sys/ioctl.h>

namespace
{

constexpr size_t kCommandBlock = 16;
constexpr unsigned kInquiryTimeoutMs = 30000;
constexpr unsigned short kDriverSense = 0x08; // only says that there are sense data

const char *const kIdentities[] = {"DUDAZI  MSC", "DUDAZI  HID", "DUDAZI  CCID"};

} // namespace

unsigned long ExchangeScsi(int node, const uint8_t *block, size_t blockLength,
                           ScsiTransfer &transfer)
{
    uint8_t sense[36];
    sg_io_hdr request{};
    request.interface_id = 'S';
    request.dxfer_direction = transfer.toDevice ? SG_DXFER_TO_DEV : SG_DXFER_FROM_DEV;
    request.cmd_len = static_cast<unsigned char>(blockLength);
    request.cmdp = const_cast<uint8_t *>(block);
    request.mx_sb_len = sizeof sense;
    request.sbp = sense;
    request.dxfer_len = static_cast<unsigned>(transfer.length);
    request.dxferp = transfer.data;
    request.timeout = transfer.timeoutMs;
    request.flags = SG_FLAG_DIRECT_IO;
    {
        // The kernel gives up waiting for an answer when a signal arrives, and would then send the
        // whole command again.
        const WithoutSignals quiet;
        if (ioctl(node, SG_IO, &request) != 0)
            return static_cast<unsigned long>(errno);
    }
    if (request.status != 0)
        return request.status;
    if (request.host_status != 0 || (request.driver_status & ~kDriverSense) != 0)
        return EIO;
    transfer.moved = transfer.length -
                     std::min(transfer.length, static_cast<size_t>(std::max(request.resid, 0)));
    return 0;
}

unsigned long SCSI_Transmit(int node, unsigned long ulTimeOutValue, unsigned char *pbData,
                            unsigned long *pulLen, unsigned char bDir)
{
    const uint8_t block[kCommandBlock] = {0xFF, static_cast<uint8_t>(bDir ? 2 : 3)};
    ScsiTransfer transfer{bDir != 0, pbData, *pulLen, static_cast<unsigned>(ulTimeOutValue)};
    const unsigned long result = ExchangeScsi(node, block, sizeof block, transfer);
    *pulLen = transfer.moved;
    return result == 0 && bDir && transfer.moved < transfer.length ? EIO : result;
}

unsigned long MassStorageInquiry(int fd, unsigned char *pbOutData, unsigned long ulOutDataLen)
{
    ScsiTransfer transfer{false, pbOutData, ulOutDataLen, kInquiryTimeoutMs};
    return ExchangeScsi(fd, kInquiryBlock, sizeof kInquiryBlock, transfer);
}

bool IsOlderKey(int node, DIDU_INFO &key)
{
    uint8_t answer[kInquiryLength] = {};
    if (MassStorageInquiry(node, answer, sizeof answer) != 0)
        return false;
    for (const char *identity : kIdentities) {
        const size_t length = strlen(identity);
        if (memcmp(answer + 8, identity, length) != 0)
            continue;
        const char letter = static_cast<char>(answer[8 + length]);
        key = {};
        memcpy(key.szKeyName, answer + 8, length + 1);
        key.bitLen = letter == 'A' ? 4096 : letter == 'B' ? 250 : 0;
        key.ulDevType = DeviceTypeOf(answer);
        key.ulProtocolType = kScsiNode;
        return true;
    }
    return false;
}

uint64_t DeviceTypeOf(const uint8_t *inquiry)
{
    const uint8_t digit = inquiry[kInquiryLength - 1];
    return digit == '1' ? 2 : digit == '2' ? 3 : 1;
}
