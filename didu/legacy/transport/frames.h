#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

// How command and answer lie in the frames that keys with long frames take. Such keys pad both to
// whole words: each added byte says how many they are.

std::vector<uint8_t> PadCommand(const uint8_t *command, size_t length);

// A view of the answer within its frame.
struct Answer
{
    const uint8_t *data = nullptr;
    size_t length = 0; // the status word included
};

// Takes the padding off. False for what is no answer.
bool Unpad(const uint8_t *padded, size_t length, Answer &answer);
// Keys of type 1 put a short header in front of it, others a longer one. Of the frame, `received`
// bytes came from the key; the others are zero.
bool ParseLongFrame(const std::vector<uint8_t> &frame, size_t received, uint64_t deviceType,
                    Answer &answer);
bool ParseShortFrame(const std::vector<uint8_t> &frame, Answer &answer);

// Hands an answer to a caller, by the rule that all functions share: the length comes back in any
// case. A result code.
unsigned long GiveAnswer(const Answer &answer, unsigned char *output, unsigned long *length);
