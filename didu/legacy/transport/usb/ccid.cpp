#include "didu/legacy/transport/usb/usb_key.h"
#include "didu/shared/byte_order.h"
#include "didu/shared/hafs_codes.h"
#include "didu/shared/secret_memory.h"

#include <algorithm>
#include <mutex>

// Commands and answers in a card reader's messages.

namespace
{

constexpr size_t kHeader = 10, kLongestMessage = 2048, kLongestShortAnswer = 128;
constexpr uint8_t kTransferBlock = 0x6F, kDataBlock = 0x80;
constexpr uint8_t kFirstNumber = 4, kNumberTooMany = 167;

// All CCID keys of the process count together.
uint8_t NextNumber()
{
    static std::mutex mutex;
    static uint8_t g_bSeqNumCmd = kFirstNumber;
    const std::lock_guard<std::mutex> lock(mutex);
    if (g_bSeqNumCmd >= kNumberTooMany)
        g_bSeqNumCmd = kFirstNumber;
    return g_bSeqNumCmd++;
}

} // namespace

void UsbKey::SendShortMessage(ShortMessage type)
{
    uint8_t message[kHeader] = {type};
    message[6] = NextNumber();
    uint8_t answer[kLongestShortAnswer];
    if (Move(m_endpointOut, message, sizeof message, "libusb_bulk_transfer<write>") ==
        static_cast<int>(sizeof message))
        Move(m_endpointIn, answer, sizeof answer, "libusb_bulk_transfer<read>");
}

unsigned long UsbKey::TransmitCCID(const uint8_t *command, size_t length,
                                   std::vector<uint8_t> &frame, Answer &answer)
{
    std::vector<uint8_t> message(kHeader);
    message[0] = kTransferBlock;
    write_le32(&message[1], static_cast<uint32_t>(length));
    message[6] = NextNumber();
    message.reserve(kHeader + length); // no copy stays behind
    message.insert(message.end(), command, command + length);
    const WipeAtEnd wipe(message.data(), message.size());
    if (Move(m_endpointOut, message.data(), message.size(), "libusb_bulk_transfer<write>") !=
        static_cast<int>(message.size()))
        return HAFS_DEV_OP_ERROR;

    frame.assign(kLongestMessage, 0);
    const int received =
        Move(m_endpointIn, frame.data(), frame.size(), "libusb_bulk_transfer<read>");
    if (received < static_cast<int>(kHeader) || frame[0] != kDataBlock || frame[6] != message[6])
        return HAFS_DEV_OP_ERROR;
    answer = {&frame[kHeader], frame[1] + frame[2] * 256u};
    const bool isWhole =
        answer.length >= 2 && answer.length <= static_cast<size_t>(received) - kHeader;
    return isWhole ? HAFS_SUCCESS : HAFS_DEV_OP_ERROR;
}
