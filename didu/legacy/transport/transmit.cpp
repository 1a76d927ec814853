#include "didu/legacy/transport/didu_sc.h"
#include "didu/legacy/transport/raw_usb.h"
#include "didu/legacy/transport/scsi.h"
#include "didu/legacy/transport/trace_log.h"
#include "didu/shared/hafs_codes.h"
#include "didu/shared/secret_memory.h"

namespace
{

using Bytes = std::vector<uint8_t>;

constexpr size_t kShortestCommand = 4;
constexpr int kLongFrame = 4096, kShortFrame = 250;
constexpr unsigned long kTimeoutMs[] = {60000, 180000}; // by time-out mode

// Both halves of the exchange, which nobody may come between.
unsigned long TransmitScsi(const DIDU_DEV &device, const uint8_t *command, size_t length,
                           unsigned long timeOutMode, Bytes &frame, Answer &answer)
{
    if (device.bitLen != kLongFrame && device.bitLen != kShortFrame)
        return kScBadFrameSize;
    Bytes sent = device.bitLen == kLongFrame ? PadCommand(command, length)
                                             : Bytes(command, command + length);
    const WipeAtEnd wipe(sent.data(), sent.size());
    const unsigned long timeout = kTimeoutMs[timeOutMode];
    unsigned long moved = sent.size();
    unsigned long result = SCSI_Transmit(device.node, timeout, sent.data(), &moved, 1);
    if (result != 0)
        return result;
    frame.assign(kScLongestAnswer, 0);
    moved = frame.size();
    result = SCSI_Transmit(device.node, timeout, frame.data(), &moved, 0);
    if (result != 0)
        return result;
    const bool isAnswer = device.bitLen == kLongFrame
                              ? ParseLongFrame(frame, moved, device.ulDevType, answer)
                              : ParseShortFrame(frame, answer);
    return isAnswer ? HAFS_SUCCESS : HAFS_DEV_OP_ERROR;
}

unsigned long Exchange(int handle, const uint8_t *command, size_t length, unsigned long timeOutMode,
                       Bytes &frame, Answer &answer)
{
    if (length < kShortestCommand || length > kScLongestCommand)
        return kScBadCommandLength;
    const std::shared_ptr<OpenKey> key = GetDevHandleInfo(handle);
    if (!key)
        return HAFS_UNKNOWN_ERROR;
    const OpenKey::Turn turn(*key);
    if (turn.Result() != HAFS_SUCCESS)
        return turn.Result();
    DIdu_DebugPrintHex("Command", command, kShortestCommand);
    DIdu_DebugPrintDWORD("Command length", length);
    const unsigned long result =
        (key->Device().ulProtocolType == kScsiNode ? TransmitScsi : TransmitUsb)(
            key->Device(), command, length, timeOutMode, frame, answer);
    if (result != HAFS_SUCCESS) {
        DIdu_DebugPrintDWORD("ulRet", result);
        return result;
    }
    DIdu_DebugPrintDWORD("Answer length", answer.length);
    DIdu_DebugPrintHex("Status", answer.data + answer.length - 2, 2);
    return HAFS_SUCCESS;
}

} // namespace

unsigned long DIduSCTransmitEx(int hDevice, unsigned char *pbCommand, unsigned long ulCommandLen,
                               unsigned long ulTimeOutMode, unsigned char *pbOutData,
                               unsigned long *pulOutDataLen)
{
    if (ulTimeOutMode > kScLong || !pbCommand || !pbOutData || !pulOutDataLen)
        return HAFS_INVALID_PARAMETER;
    Bytes frame;
    Answer answer;
    const unsigned long result =
        Exchange(hDevice, pbCommand, ulCommandLen, ulTimeOutMode, frame, answer);
    const WipeAtEnd wipe(frame.data(), frame.size());
    return result == HAFS_SUCCESS ? GiveAnswer(answer, pbOutData, pulOutDataLen) : result;
}

unsigned long DIduSCTransmit(int hDevice, unsigned char *pbCommand, unsigned long ulCommandLen,
                             unsigned long ulTimeOutMode, unsigned char *pbOutData,
                             unsigned long *pulOutDataLen, unsigned long *pulCosStatus)
{
    if (ulTimeOutMode > kScLong || hDevice < 0 || !pbCommand || ulCommandLen < 5 ||
        !pulOutDataLen || !pulCosStatus)
        return HAFS_INVALID_PARAMETER;
    Bytes frame;
    Answer answer;
    const unsigned long result =
        Exchange(hDevice, pbCommand, ulCommandLen, ulTimeOutMode, frame, answer);
    const WipeAtEnd wipe(frame.data(), frame.size());
    if (result != HAFS_SUCCESS)
        return result;
    answer.length -= 2;
    *pulCosStatus = answer.data[answer.length] * 256ul + answer.data[answer.length + 1];
    return GiveAnswer(answer, pbOutData, pulOutDataLen);
}
