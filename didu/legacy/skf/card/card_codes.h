#pragma once

#include <cstdint>

// How commands to a key end. Those below 0x0F000020 come from the transport, too.
enum CardCode : uint32_t
{
    kCardDone = 0,
    kCardInvalidArgument = 0x0F000001, // or a command that is too long for the chip
    kCardUnknownHandle = 0x0F000002,
    kCardOutOfMemory = 0x0F000003,
    kCardBufferTooSmall = 0x0F000004,
    kCardWrongAnswer = 0x0F000005,
    kCardWrongData = 0x0F000009,
    kCardNothingToRead = 0x0F00000A,
    kCardPinLength = 0x0F000020,
    kCardPinIncorrect = 0x0F000021,
    kCardPinLocked = 0x0F000022,
    kCardNotLoggedIn = 0x0F000025,
    kCardShortCertificate = 0x0F000027,
    kCardMissingSecret = 0x0F000028, // none in the settings
    kCardFormattedBefore = 0x0F000029,
    kCardNoRoom = 0x0F00002A,
    kCardFileExists = 0x0F00002B,
    kCardNoFile = 0x0F00002C,
    kCardShortAttributes = 0x0F000031,
    kCardOtherStatus = 0x0FFF0000, // and the status word
};

// Ends a card function that didn't succeed.
struct CardError
{
    uint32_t code;
};

// The card answered, and did nothing.
inline bool IsRefusal(uint32_t code)
{
    return (code & kCardOtherStatus) == kCardOtherStatus || code == kCardWrongData ||
           (code >= kCardNotLoggedIn && code <= kCardNoFile);
}

// For failures that the caller expects, or can do nothing about.
template <typename Work>
uint32_t CardResultOf(Work work)
{
    try {
        work();
        return kCardDone;
    } catch (const CardError &error) {
        return error.code;
    }
}
