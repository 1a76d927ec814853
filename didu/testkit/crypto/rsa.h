#pragma once

#include "didu/testkit/crypto/random_source.h"

#include <optional>

// RSA as the chips of older keys do it. Numbers are big-endian without leading zeros; what goes in
// and out of operations is as long as the modulus.
namespace rsa
{

struct Key
{
    Bytes modulus, publicExponent;
    Bytes privateExponent; // or, instead of it:
    Bytes prime1, prime2, exponent1, exponent2, coefficient;

    size_t Length() const { return modulus.size(); }
};

Key Generate(unsigned bits);
std::optional<Key> FromDer(const Bytes &privateKey); // PKCS #1; what follows it is ignored

Bytes Product(const Bytes &a, const Bytes &b);

// Without padding; empty when the data is no number below the modulus.
Bytes PublicOperation(const Key &key, const Bytes &data);
Bytes PrivateOperation(const Key &key, const Bytes &data);

// PKCS #1 version 1.5; empty when it doesn't fit or isn't there.
Bytes PadForSignature(const Bytes &data, size_t length);
Bytes PadForEncryption(const Bytes &data, size_t length, RandomSource &random);
Bytes Unpad(const Bytes &block);

// OAEP and PSS of PKCS #1 version 2. The digest is named as OpenSSL does; the same makes the mask.
Bytes PadOaep(const Bytes &data, size_t length, const char *digest, const Bytes &label,
              RandomSource &random);
Bytes UnpadOaep(const Bytes &block, const char *digest, const Bytes &label);
constexpr int kSaltAsDigest = -1, kLongestSalt = -2;
Bytes PadPss(const Bytes &messageDigest, const Bytes &modulus, const char *digest, int saltLength,
             RandomSource &random);

} // namespace rsa
