#include "didu/shared/sar_codes.h"
#include "didu/transport/keylink.h"

#include <algorithm>
#include <cstring>

// The short form has one byte for each length, the extended form two, led by a zero.
int apdu_build_command(uint16_t code, const uint8_t *payload, size_t payloadLength,
                       size_t expectedLength, uint8_t *command, size_t *commandLength)
{
    if (!command || !commandLength || payloadLength > 0xFFFF || expectedLength > 0xFFFF ||
        (payloadLength > 0 && !payload))
        return -1;
    const bool isShort = payloadLength < 256 && expectedLength <= 256;
    const size_t lengthSize = isShort ? 1 : 3;
    const bool leadingZero = !isShort && payloadLength == 0; // else the payload's length has it
    const size_t expectedSize = expectedLength == 0 ? 0 : isShort ? 1 : leadingZero ? 3 : 2;
    const size_t total = 4 + (payloadLength > 0 ? lengthSize + payloadLength : 0) + expectedSize;
    if (total > *commandLength)
        return -1;

    uint8_t *at = command;
    const auto put = [&at](size_t value) { *at++ = static_cast<uint8_t>(value); };
    const auto putLength = [&](size_t length, bool zeroFirst) {
        if (zeroFirst)
            put(0);
        if (!isShort)
            put(length >> 8);
        put(length);
    };
    put(0x80);
    put(code >> 8);
    put(code);
    put(0);
    if (payloadLength > 0) {
        putLength(payloadLength, !isShort);
        memcpy(at, payload, payloadLength);
        at += payloadLength;
    }
    if (expectedLength > 0)
        putLength(expectedLength, leadingZero);
    *commandLength = total;
    return 0;
}

int apdu_parse_response(const uint8_t *response, size_t responseLength, uint8_t *data,
                        size_t *dataLength, uint32_t *code)
{
    if (!response || responseLength < 2)
        return -1;
    const size_t available = responseLength - 2;
    if (dataLength) {
        const size_t copied = std::min(*dataLength, available);
        if (data && copied > 0)
            memcpy(data, response, copied);
        *dataLength = available;
    }
    if (code)
        *code = apdu_sw_to_sar(
            static_cast<uint16_t>(response[available] << 8 | response[available + 1]));
    return 0;
}

uint32_t apdu_sw_to_sar(uint16_t statusWord)
{
    if (statusWord == 0x9000)
        return SAR_OK;
    if ((statusWord & 0xFFF0) == 0x63C0)
        return SAR_PIN_INCORRECT;
    if ((statusWord & 0xFF00) == 0x6500 && (statusWord & 0xFF) != 0)
        return 0x0A000000 | (statusWord & 0xFF);
    return SAR_FAIL;
}
