/*
 * Ties OpenSSL's C objects to unique_ptr, so that each goes back through its matching free
 * function on every way out, and turns big-endian bytes into numbers and back.
 */
#pragma once

#include "didu/testkit/firmware.h"

#include <memory>
#include <openssl/bn.h>
#include <openssl/ec.h>

// Owners of OpenSSL's numbers and points, and what the keys' arithmetic needs of them.

struct NumberRelease
{
    // Wiped before it is freed, since a number may be a private key or the secret of a signature.
    void operator()(BIGNUM *number) const { BN_clear_free(number); }
    void operator()(BN_CTX *context) const { BN_CTX_free(context); }
    void operator()(EC_GROUP *group) const { EC_GROUP_free(group); }
    void operator()(EC_POINT *point) const { EC_POINT_free(point); }
};
using BigNumber = std::unique_ptr<BIGNUM, NumberRelease>;
using NumberContext = std::unique_ptr<BN_CTX, NumberRelease>;
using Curve = std::unique_ptr<EC_GROUP, NumberRelease>;
using CurvePoint = std::unique_ptr<EC_POINT, NumberRelease>;

constexpr size_t kNumberLength = 32;

inline BigNumber NewNumber()
{
    return BigNumber(BN_new());
}

inline BigNumber NumberFrom(const uint8_t *data, size_t length = kNumberLength)
{
    return BigNumber(BN_bin2bn(data, static_cast<int>(length), nullptr));
}

inline BigNumber NumberFrom(const Bytes &bytes)
{
    return NumberFrom(bytes.data(), bytes.size());
}

inline BigNumber NumberFromHex(const char *hex)
{
    // Null makes BN_hex2bn allocate the number itself.
    BIGNUM *number = nullptr;
    BN_hex2bn(&number, hex);
    return BigNumber(number);
}

inline Bytes ToBytes(const BIGNUM *number, size_t length = kNumberLength)
{
    Bytes bytes(length);
    // Fills up with zeros in front: 0x1234 in four bytes gives 00 00 12 34.
    BN_bn2binpad(number, bytes.data(), static_cast<int>(length));
    return bytes;
}
