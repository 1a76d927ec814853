#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

// What the host computes itself: SM4, SM3 and SHA-256, by the cryptographic library of the system
// or by our own code where there is none.

constexpr size_t kSm4Block = 16; // also the length of a key
constexpr size_t kDigestLength = 32;

// SM4 in one direction under one key. Messages come in pieces of any length; each call gives the
// blocks that have become whole. There is no padding.
class Sm4Cipher
{
public:
    enum class Mode
    {
        Ecb,
        Cbc
    };
    // Null when that fails.
    static std::unique_ptr<Sm4Cipher> Make(Mode mode, bool encrypts, const uint8_t *key);
    virtual ~Sm4Cipher() = default;

    virtual bool Begin(const uint8_t *iv) = 0; // a new message; ECB uses no vector
    // The output may be the input itself, unless bytes of an earlier piece wait for their block.
    virtual bool Update(const uint8_t *data, size_t length, uint8_t *output) = 0;
};

class HostDigest
{
public:
    enum class Algorithm
    {
        Sm3,
        Sha256
    };
    static std::unique_ptr<HostDigest> Make(Algorithm algorithm); // null when that fails
    virtual ~HostDigest() = default;

    virtual bool Add(const void *data, size_t length) = 0;
    virtual bool Finish(uint8_t *digest) = 0; // once
};
