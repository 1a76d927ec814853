#pragma once

#include <cstdint>

// DES after FIPS 46-3 on arrays that hold one bit a byte, most significant bit first.

void ByteToBit(uint8_t *bits, const uint8_t *bytes, int bitCount);
void BitToByte(uint8_t *bytes, const uint8_t *bits, int bitCount);
void RotateL(uint8_t *bits, int length, int shift);
void Xor(uint8_t *a, const uint8_t *b, int count);
// out[i] = in[table[i] - 1]; out may be in, up to 256 entries.
void Transform(uint8_t *out, const uint8_t *in, const uint8_t *table, int count);
void S_func(uint8_t out[32], const uint8_t in[48]);
void F_func(uint8_t half[32], const uint8_t roundKey[48]);

class DES
{
public:
    static void GenerateSubKey(uint8_t roundKeys[16][48], const uint8_t *key);
    // One block of 8 bytes; out may be in.
    static void DESProgress(uint8_t *out, const uint8_t *in, const uint8_t roundKeys[16][48],
                            bool encrypt);
};
