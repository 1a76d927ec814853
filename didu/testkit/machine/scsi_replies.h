#pragma once

#include "didu/testkit/firmware.h"
#include "didu/testkit/machine/scsi_node.h"

#include <algorithm>

// What all keys answer alike.

constexpr uint8_t kTestUnitReady = 0x00;
constexpr uint8_t kInquiry = 0x12;

inline ScsiAnswer RefusedCommand()
{
    ScsiAnswer answer;
    answer.status = ScsiAnswer::kCheckCondition;
    return answer;
}

inline ScsiAnswer LostAnswer()
{
    ScsiAnswer answer;
    answer.hostStatus = ScsiAnswer::kBusError;
    return answer;
}

inline ScsiAnswer Reply(const ScsiCommand &command, const Bytes &data)
{
    ScsiAnswer answer;
    answer.moved = std::min(command.length, data.size());
    std::copy_n(data.begin(), answer.moved, command.data);
    return answer;
}

// 28 characters: vendor (8), product (16), revision (4).
inline Bytes InquiryReply(uint8_t deviceType, const std::string &text)
{
    Bytes answer = {deviceType, 0x80, 4, 2, 31, 0, 0, 0}; // removable
    Append(answer, text);
    return answer;
}
