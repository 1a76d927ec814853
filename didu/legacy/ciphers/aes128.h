#pragma once

#include <cstdint>

// The AES-128 cipher of FIPS 197, as far as proving a PIN needs it: one block at a time.
class Aes128
{
public:
    explicit Aes128(const uint8_t key[16]);
    ~Aes128();
    Aes128(const Aes128 &) = delete;
    Aes128 &operator=(const Aes128 &) = delete;

    void Encrypt(const uint8_t input[16], uint8_t output[16]) const; // may be the same place

private:
    uint8_t m_roundKeys[11][16];
};
