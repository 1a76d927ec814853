#pragma once

#include <cstddef>
#include <cstdint>

// What a key of the newer generation and its host say to each other below the command APDUs: vendor
// SCSI commands to a mass-storage device. All numbers in command blocks are big-endian.
//
// A command takes two of them: one sends the APDU, one fetches the answer (data and status word).
// How much the key really sent is told by the SCSI residue.
namespace key_wire
{

// Standard INQUIRY, 36 bytes: bytes 8 to 15 name the vendor, 16 to 31 the product.
constexpr char kInquiryVendor[] = "DIDU    ";
constexpr char kInquiryProduct[] = "SecurityKey     ";
constexpr size_t kInquiryLength = 36;

constexpr size_t kBlockLength = 16;

// FF 02 or FF 03, then the length of the data phase; the rest is 0.
constexpr uint8_t kExchange = 0xFF;
constexpr uint8_t kSend = 0x02;
constexpr uint8_t kFetch = 0x03;
constexpr size_t kExchangeLengthAt = 2;

// FD, the operation, then the key's file handle, the position in the file and the length of the
// data phase; the rest is 0. Moves the contents of hidden-area files without APDUs.
constexpr uint8_t kBulk = 0xFD;
constexpr uint8_t kBulkRead = 1;
constexpr uint8_t kBulkWrite = 2;
constexpr size_t kBulkHandleAt = 2;
constexpr size_t kBulkPositionAt = 6;
constexpr size_t kBulkLengthAt = 10;

constexpr size_t kLargestTransfer = 65536;

} // namespace key_wire
