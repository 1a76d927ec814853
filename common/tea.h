#pragma once

#include <cstdint>

// The Tiny Encryption Algorithm on blocks of 8 bytes with keys of 16, and the hexadecimal texts
// that carry both.
class TEA
{
public:
    static void EncBySoft(uint8_t *block, const uint8_t *key);
    static void DecBySoft(uint8_t *block, const uint8_t *key);
    static void EnCode(const uint8_t *in, uint8_t *out, const char *keyText);
    static void DeCode(const uint8_t *in, uint8_t *out, const char *keyText);

    // Lower-case digits; the text needs 2 * count + 1 bytes.
    static void ByteArrayToHexString(const uint8_t *bytes, char *text, int count);
    // A character that is no hexadecimal digit counts as 0.
    static int64_t HexToInt(const char *text);
    static void HexStringToByteArray(const char *text, uint8_t *bytes);
    static void HexStringToByteArrayEx(const char *text, uint8_t *bytes); // at most 32 characters
};
