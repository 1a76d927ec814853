#pragma once

#include "didu/testkit/crypto/random_source.h"

#include <optional>

// SM2 on the recommended curve, as the chips of the keys do it. Numbers and coordinates are 32
// bytes, big-endian; a point is x and then y. The secret number of each operation comes from the
// given source, and another one is taken when it doesn't fit.
namespace sm2
{

constexpr size_t kPointLength = 64;

Bytes PublicKey(const Bytes &privateKey); // empty when there is no such private key
bool IsPoint(const Bytes &point);
Bytes NewPrivateKey(RandomSource &random);

// r and then s.
Bytes Sign(const Bytes &privateKey, const Bytes &digest, RandomSource &random);
bool Verify(const Bytes &publicKey, const Bytes &digest, const Bytes &signature);

// Point (64), SM3 digest (32), text.
constexpr size_t kCipherOverhead = kPointLength + 32;
Bytes Encrypt(const Bytes &publicKey, const Bytes &text, RandomSource &random);
std::optional<Bytes> Decrypt(const Bytes &privateKey, const Bytes &cipher);

// What an identity and a public key contribute to digests and agreed keys.
Bytes IdentityDigest(const Bytes &identity, const Bytes &publicKey);

// The key of GB/T 32918.3; whoever begins has his own part first.
struct Party
{
    Bytes identityDigest;
    Bytes publicKey;
    Bytes temporaryKey; // public
};
Bytes AgreedKey(const Party &self, const Bytes &privateKey, const Bytes &temporaryPrivateKey,
                const Party &other, bool selfBegins, size_t length);

Bytes Digest(const Bytes &data); // SM3
Bytes DeriveKey(const Bytes &secret, size_t length);

} // namespace sm2
