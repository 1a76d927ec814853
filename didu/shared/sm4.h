#pragma once

#include <cstdint>

// The SM4 block cipher of GB/T 32907, for systems and libraries that have no other one. Keys and
// blocks are 16 bytes.

constexpr int kSm4Rounds = 32;

int SMS4KeyExpansion(const unsigned char *key, unsigned int *roundKeys); // 32 of them; always 0
// Encrypts one block; with the round keys in reverse order it decrypts. Both may be the same place.
void SMS4Block(const unsigned int *roundKeys, const unsigned char *input, unsigned char *output);
