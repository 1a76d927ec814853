#include "common/tea.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <string>

namespace
{

constexpr uint32_t kDelta = 0x9E3779B9;
constexpr int kCycles = 32;

uint32_t Load(const uint8_t *bytes)
{
    return uint32_t(bytes[0]) | uint32_t(bytes[1]) << 8 | uint32_t(bytes[2]) << 16 |
           uint32_t(bytes[3]) << 24;
}

void Store(uint8_t *bytes, uint32_t word)
{
    for (int i = 0; i < 4; ++i)
        bytes[i] = static_cast<uint8_t>(word >> 8 * i);
}

uint32_t Mix(uint32_t word, uint32_t sum, uint32_t keyA, uint32_t keyB)
{
    return ((word << 4) + keyA) ^ (word + sum) ^ ((word >> 5) + keyB);
}

void DecodeHex(const std::string &text, uint8_t *bytes)
{
    for (size_t i = 0; i < text.size(); i += 2)
        bytes[i / 2] = static_cast<uint8_t>(TEA::HexToInt(text.substr(i, 2).c_str()));
}

} // namespace

void TEA::EncBySoft(uint8_t *block, const uint8_t *key)
{
    uint32_t y = Load(block), z = Load(block + 4), sum = 0;
    for (int cycle = 0; cycle < kCycles; ++cycle) {
        sum += kDelta;
        y += Mix(z, sum, Load(key), Load(key + 4));
        z += Mix(y, sum, Load(key + 8), Load(key + 12));
    }
    Store(block, y);
    Store(block + 4, z);
}

void TEA::DecBySoft(uint8_t *block, const uint8_t *key)
{
    uint32_t y = Load(block), z = Load(block + 4), sum = kDelta * kCycles;
    for (int cycle = 0; cycle < kCycles; ++cycle) {
        z -= Mix(y, sum, Load(key + 8), Load(key + 12));
        y -= Mix(z, sum, Load(key), Load(key + 4));
        sum -= kDelta;
    }
    Store(block, y);
    Store(block + 4, z);
}

void TEA::EnCode(const uint8_t *in, uint8_t *out, const char *keyText)
{
    uint8_t key[16] = {};
    HexStringToByteArrayEx(keyText, key);
    memmove(out, in, 8);
    EncBySoft(out, key);
}

void TEA::DeCode(const uint8_t *in, uint8_t *out, const char *keyText)
{
    uint8_t key[16] = {};
    HexStringToByteArrayEx(keyText, key);
    memmove(out, in, 8);
    DecBySoft(out, key);
}

void TEA::ByteArrayToHexString(const uint8_t *bytes, char *text, int count)
{
    *text = 0;
    for (int i = 0; i < count; ++i)
        snprintf(text + 2 * i, 3, "%02x", bytes[i]);
}

int64_t TEA::HexToInt(const char *text)
{
    uint64_t value = 0;
    for (; *text; ++text) {
        uint64_t digit = 0;
        if (*text >= '0' && *text <= '9')
            digit = static_cast<uint64_t>(*text - '0');
        else if ((*text >= 'a' && *text <= 'f') || (*text >= 'A' && *text <= 'F'))
            digit = static_cast<uint64_t>((*text | 0x20) - 'a' + 10);
        value = value << 4 | digit;
    }
    return static_cast<int64_t>(value);
}

void TEA::HexStringToByteArray(const char *text, uint8_t *bytes)
{
    DecodeHex(text, bytes);
}

void TEA::HexStringToByteArrayEx(const char *text, uint8_t *bytes)
{
    DecodeHex(std::string(text, strnlen(text, 32)), bytes);
}
