#pragma once

#include "didu/skf/host_ciphers.h"
#include "didu/skf/skf.h"

#include <cstdint>
#include <memory>
#include <mutex>

enum
{
    SM4_MODE_ECB = 1,
    SM4_MODE_CBC = 2,
    SM4_MODE_MAC = 16
};

// The mode that an algorithm's id stands for, with or without SM4's family bits; 0 for other ids.
int sm4_mode(ULONG algorithm);
// Ends the call for ids that can't encrypt.
std::unique_ptr<Sm4Cipher> sm4_cipher_for_alg(ULONG algorithm, int encrypts, const uint8_t *key);

// A session key that works on the host.
struct host_sym
{
    host_sym(ULONG algorithm, const uint8_t *keyBytes);
    ~host_sym();
    host_sym(const host_sym &) = delete;
    host_sym &operator=(const host_sym &) = delete;

    const ULONG algorithm;
    uint8_t key[kSm4Block]; // never changes

    std::mutex mutex; // guards what follows
    uint8_t iv[kSm4Block] = {};
    ULONG padding = 0;

    // Of a message in pieces: none until it begins.
    std::unique_ptr<Sm4Cipher> context;
    int encrypts = 0; // its direction
    size_t kept = 0;  // bytes in the context that don't make a block yet

    // Of messages in one piece, for decryption and encryption. They keep the expanded key.
    std::unique_ptr<Sm4Cipher> oneshot[2];
};

// `encrypts` is 1 or 0.
void host_sym_begin(host_sym &sym, int encrypts);
void host_sym_oneshot(host_sym &sym, int encrypts, const uint8_t *data, size_t length,
                      uint8_t *output, ULONG *outputLength);
void host_sym_update(host_sym &sym, int encrypts, const uint8_t *data, size_t length,
                     uint8_t *output, ULONG *outputLength);
// Fills up the last block.
void host_sym_finish(host_sym &sym, uint8_t *output, ULONG *outputLength);
