#pragma once

#include "didu/legacy/transport/device_list.h"

#include <cstddef>
#include <cstdint>

// Exchanges with the node of a SCSI device.

struct ScsiTransfer
{
    bool toDevice;
    uint8_t *data;
    size_t length;
    unsigned timeoutMs;
    size_t moved = 0; // bytes, afterwards
};

// 0, an errno value, or a SCSI status. What went wrong between here and the device counts as EIO.
unsigned long ExchangeScsi(int node, const uint8_t *block, size_t blockLength,
                           ScsiTransfer &transfer);

// One half of a command exchange: direction 1 sends the command, 0 fetches the answer.
unsigned long SCSI_Transmit(int node, unsigned long ulTimeOutValue, unsigned char *pbData,
                            unsigned long *pulLen, unsigned char bDir);

// What a device says that it is.
constexpr size_t kInquiryLength = 36;
constexpr uint8_t kInquiryBlock[6] = {0x12, 0, 0, 0, kInquiryLength, 0};
unsigned long MassStorageInquiry(int fd, unsigned char *pbOutData, unsigned long ulOutDataLen);
// Whether an older key answers there, and which. The path of the record stays empty.
bool IsOlderKey(int node, DIDU_INFO &key);
// By the last byte of its inquiry.
uint64_t DeviceTypeOf(const uint8_t *inquiry);
