#pragma once

#include <cstddef>
#include <cstdint>

// PINs never travel in the clear: the key gives a challenge, and both sides derive from it and the
// PIN how a known block and a new PIN are enciphered.

constexpr size_t kPinChallenge = 16;

struct PinKeys
{
    PinKeys() = default;
    ~PinKeys(); // wipes them
    PinKeys(const PinKeys &) = delete;
    PinKeys &operator=(const PinKeys &) = delete;

    uint8_t key[16] = {};
    uint8_t digest[20] = {};

    const uint8_t *ProofStart() const { return digest; }      // initial value for the proof
    const uint8_t *NewPinStart() const { return digest + 4; } // and for a new PIN
};

void DerivePinKeys(const char *pin, size_t length, const uint8_t challenge[kPinChallenge],
                   PinKeys &keys);

// 16 bytes that prove the PIN. False without the shared secret.
bool MakePinProof(const PinKeys &keys, uint8_t proof[16]);
