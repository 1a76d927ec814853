#pragma once

#include "didu/shared/secret_bytes.h"

#include <string>

// Bytes as hexadecimal text and back, also in texts of 16-bit characters.

std::string HexToStrA(const ByteView &bytes); // upper case
std::u16string HexToStrW(const ByteView &bytes);
std::string IN_HexToStrSKF_LowerCase(const ByteView &bytes);

// Refuses texts of an odd length, and other characters than digits.
SecretBytes StrToHexA(const std::string &text);
SecretBytes StrToHexW(const std::u16string &text);
// Takes what comes before the first other character, and nothing of texts of an odd length.
SecretBytes IN_StrToHexSKF(const std::string &text);

void Reverse(uint8_t *bytes, size_t length);
SecretBytes Int2CharLittle(const uint32_t *numbers, size_t count); // most significant bytes first
