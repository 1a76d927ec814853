/*
 * Does RSA on plain byte strings. Keys come from OpenSSL's generator or from DER and are taken
 * apart into their numbers; the operations then raise a block to an exponent modulo the modulus.
 * Padding is a step of its own, so a caller pads before an operation or unpads after it. What
 * doesn't fit comes back empty.
 */
#include "didu/testkit/crypto/rsa.h"

#include "didu/testkit/crypto/big_number.h"

#include <algorithm>
#include <openssl/core_names.h>
#include <openssl/evp.h>
#include <openssl/rsa.h>
#include <openssl/x509.h>

namespace
{

struct Release
{
    void operator()(EVP_PKEY *key) const { EVP_PKEY_free(key); }
};
using KeyObject = std::unique_ptr<EVP_PKEY, Release>;

constexpr size_t kLeastPadding = 8;

Bytes NumberOf(const EVP_PKEY *key, const char *name)
{
    BIGNUM *number = nullptr;
    // OpenSSL allocates the number because the pointer is null. A part that the key lacks leaves
    // it null and comes out as empty bytes.
    EVP_PKEY_get_bn_param(key, name, &number);
    const BigNumber owner(number);
    return number ? ToBytes(number, static_cast<size_t>(BN_num_bytes(number))) : Bytes();
}

rsa::Key From(const EVP_PKEY *key)
{
    return {NumberOf(key, OSSL_PKEY_PARAM_RSA_N),
            NumberOf(key, OSSL_PKEY_PARAM_RSA_E),
            NumberOf(key, OSSL_PKEY_PARAM_RSA_D),
            NumberOf(key, OSSL_PKEY_PARAM_RSA_FACTOR1),
            NumberOf(key, OSSL_PKEY_PARAM_RSA_FACTOR2),
            NumberOf(key, OSSL_PKEY_PARAM_RSA_EXPONENT1),
            NumberOf(key, OSSL_PKEY_PARAM_RSA_EXPONENT2),
            NumberOf(key, OSSL_PKEY_PARAM_RSA_COEFFICIENT1)};
}

BigNumber Power(const BigNumber &base, const Bytes &exponent, const Bytes &modulus)
{
    const NumberContext scratch(BN_CTX_new());
    BigNumber power = NewNumber();
    BN_mod_exp(power.get(), base.get(), NumberFrom(exponent).get(), NumberFrom(modulus).get(),
               scratch.get());
    return power;
}

bool IsBelow(const BigNumber &number, const Bytes &modulus)
{
    return BN_cmp(number.get(), NumberFrom(modulus).get()) < 0;
}

} // namespace

namespace rsa
{

Key Generate(unsigned bits)
{
    return From(KeyObject(EVP_RSA_gen(bits)).get());
}

std::optional<Key> FromDer(const Bytes &privateKey)
{
    const uint8_t *at = privateKey.data();
    const KeyObject key(
        d2i_PrivateKey(EVP_PKEY_RSA, nullptr, &at, static_cast<long>(privateKey.size())));
    if (!key)
        return std::nullopt;
    return From(key.get());
}

Bytes Product(const Bytes &a, const Bytes &b)
{
    const NumberContext scratch(BN_CTX_new());
    const BigNumber product = NewNumber();
    BN_mul(product.get(), NumberFrom(a).get(), NumberFrom(b).get(), scratch.get());
    return ToBytes(product.get(), static_cast<size_t>(BN_num_bytes(product.get())));
}

Bytes PublicOperation(const Key &key, const Bytes &data)
{
    const BigNumber number = NumberFrom(data);
    if (!IsBelow(number, key.modulus))
        return {};
    return ToBytes(Power(number, key.publicExponent, key.modulus).get(), key.Length());
}

Bytes PrivateOperation(const Key &key, const Bytes &data)
{
    // The modulus must be there even when a key has only its primes: it bounds the input and sets
    // the length of the result.
    const BigNumber number = NumberFrom(data);
    if (!IsBelow(number, key.modulus))
        return {};
    if (!key.privateExponent.empty())
        return ToBytes(Power(number, key.privateExponent, key.modulus).get(), key.Length());

    // By the Chinese remainder theorem
    const NumberContext scratch(BN_CTX_new());
    const BigNumber p = NumberFrom(key.prime1), q = NumberFrom(key.prime2);
    const BigNumber first = Power(number, key.exponent1, key.prime1);
    const BigNumber second = Power(number, key.exponent2, key.prime2);
    // The difference may be negative and is brought back into 0 to p - 1. With p = 5, q = 11,
    // exponents 3 and 7, coefficient 1 and the number 2: first is 3, second is 128 mod 11 = 7, the
    // difference -4 becomes 1, and 1 * 11 + 7 = 18, the same as 2^27 mod 55.
    BN_mod_sub(first.get(), first.get(), second.get(), p.get(), scratch.get());
    BN_mod_mul(first.get(), first.get(), NumberFrom(key.coefficient).get(), p.get(), scratch.get());
    BN_mul(first.get(), first.get(), q.get(), scratch.get());
    BN_add(first.get(), first.get(), second.get());
    return ToBytes(first.get(), key.Length());
}

Bytes PadForSignature(const Bytes &data, size_t length)
{
    if (data.size() + 3 + kLeastPadding > length)
        return {};
    // Holds all that stands before the data: 00 01, the FF bytes and the closing 00. With at least
    // eight FF, a length of 128 leaves room for 117 bytes of data.
    Bytes block(length - data.size(), 0xFF);
    block.front() = 0;
    block[1] = 1;
    block.back() = 0;
    Append(block, data);
    return block;
}

Bytes PadForEncryption(const Bytes &data, size_t length, RandomSource &random)
{
    Bytes block = PadForSignature(data, length);
    if (block.empty())
        return block;
    block[1] = 2;
    const size_t end = length - data.size() - 1;
    // Unpad would take a zero in here for the end of the padding, so zeros are drawn again. The 00
    // at index end stays.
    for (size_t i = 2; i < end; ++i)
        do
            block[i] = random.Take(1)[0];
        while (block[i] == 0);
    return block;
}

Bytes Unpad(const Bytes &block)
{
    if (block.size() < 3 + kLeastPadding || block[0] != 0 || block[1] != 2)
        return {};
    const auto end = std::find(block.begin() + 2, block.end(), 0);
    // The first zero closes the padding and must stand at index 10 or later, behind 00 02 and
    // eight other bytes.
    if (end == block.end() || end - block.begin() < 2 + static_cast<long>(kLeastPadding))
        return {};
    return {end + 1, block.end()};
}

} // namespace rsa
