#include "didu/legacy/transport/frames.h"

#include "didu/shared/hafs_codes.h"

#include <algorithm>
#include <cstring>

namespace
{
constexpr size_t kStatusWord = 2;
constexpr size_t kMostInShortFrame = 250;
} // namespace

std::vector<uint8_t> PadCommand(const uint8_t *command, size_t length)
{
    const size_t padding = 4 - length % 4;
    std::vector<uint8_t> padded(length + padding, static_cast<uint8_t>(padding));
    std::copy_n(command, length, padded.begin());
    return padded;
}

bool Unpad(const uint8_t *padded, size_t length, Answer &answer)
{
    if (length < kStatusWord || padded[length - 1] > length - kStatusWord)
        return false;
    answer = {padded, length - padded[length - 1]};
    return true;
}

bool ParseLongFrame(const std::vector<uint8_t> &frame, size_t received, uint64_t deviceType,
                    Answer &answer)
{
    const size_t header = deviceType == 1 ? 4 : 8;
    const size_t length = frame[header - 2] * 256u + frame[header - 1];
    if (length < 4 || length > frame.size() - header)
        return false;
    // Some devices misreport how much they sent. The padding tells whether the end is there.
    const bool isWhole = header + length <= received || frame[header + length - 1] != 0;
    return isWhole && Unpad(&frame[header], length, answer);
}

bool ParseShortFrame(const std::vector<uint8_t> &frame, Answer &answer)
{
    answer = {&frame[1], frame[0]};
    return answer.length >= kStatusWord && answer.length <= kMostInShortFrame;
}

unsigned long GiveAnswer(const Answer &answer, unsigned char *output, unsigned long *length)
{
    const unsigned long room = *length;
    *length = answer.length;
    if (!output)
        return HAFS_SUCCESS;
    if (room < answer.length)
        return HAFS_BUFFER_TOO_SMALL;
    memcpy(output, answer.data, answer.length);
    return HAFS_SUCCESS;
}
