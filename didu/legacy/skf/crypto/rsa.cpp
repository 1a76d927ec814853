#include "didu/legacy/skf/crypto/rsa.h"

#include <algorithm>
#include <openssl/core_names.h>
#include <openssl/param_build.h>
#include <openssl/rsa.h>

namespace
{

using Numbers = std::vector<std::pair<const char *, OpensslNumber>>;
using ParameterBuild = std::unique_ptr<OSSL_PARAM_BLD, OpensslFree<OSSL_PARAM_BLD_free>>;
using Parameters = std::unique_ptr<OSSL_PARAM, OpensslFree<OSSL_PARAM_free>>;

// The last half of a modulus' length is that of its primes.
template <size_t Size>
ByteView PrimeSized(const BYTE (&field)[Size], ULONG bits)
{
    return ByteView(field).Last(bits / 16);
}

OpensslKey MakeKey(const Numbers &numbers, int selection, ULONG code)
{
    const ParameterBuild build(Made(OSSL_PARAM_BLD_new()));
    for (const auto &[name, number] : numbers)
        Require(OSSL_PARAM_BLD_push_BN(build.get(), name, number.get()) > 0, SAR_MEMORYERR);
    const Parameters parameters(Made(OSSL_PARAM_BLD_to_param(build.get())));
    const OpensslKeyUse maker(Made(EVP_PKEY_CTX_new_from_name(nullptr, "RSA", nullptr)));
    EVP_PKEY *key = nullptr;
    Require(EVP_PKEY_fromdata_init(maker.get()) > 0 &&
                EVP_PKEY_fromdata(maker.get(), &key, selection, parameters.get()) > 0,
            code);
    return OpensslKey(key);
}

Numbers PublicNumbers(const ByteView &modulus, const ByteView &exponent)
{
    Numbers numbers;
    numbers.emplace_back(OSSL_PKEY_PARAM_RSA_N, Number(modulus));
    numbers.emplace_back(OSSL_PKEY_PARAM_RSA_E, Number(exponent));
    return numbers;
}

using Operation = int (*)(EVP_PKEY_CTX *, unsigned char *, size_t *, const unsigned char *, size_t);

SecretBytes Run(const OpensslKey &key, int (*begin)(EVP_PKEY_CTX *), Operation operation,
                int padding, const ByteView &input, ULONG code)
{
    const OpensslKeyUse use(Made(EVP_PKEY_CTX_new_from_pkey(nullptr, key.get(), nullptr)));
    SecretBytes output(static_cast<size_t>(EVP_PKEY_get_size(key.get())));
    size_t length = output.size();
    Require(begin(use.get()) > 0 && EVP_PKEY_CTX_set_rsa_padding(use.get(), padding) > 0 &&
                operation(use.get(), output.data(), &length, input.data, input.size) > 0,
            code);
    output.resize(length);
    return output;
}

SecretBytes PublicOperation(const RSAPUBLICKEYBLOB &key, int padding, const ByteView &input)
{
    return Run(OpensslKeyOf(key), EVP_PKEY_encrypt_init, EVP_PKEY_encrypt, padding, input,
               SAR_FAIL);
}

// From the primes and the public exponent
OpensslNumber PrivateExponent(const RSAPRIVATEKEYBLOB &key)
{
    const OpensslScratch scratch(Made(BN_CTX_new()));
    const OpensslNumber prime1 = Number(PrimeSized(key.Prime1, key.BitLen));
    const OpensslNumber prime2 = Number(PrimeSized(key.Prime2, key.BitLen));
    OpensslNumber order(Made(BN_new()));
    Require(BN_sub_word(prime1.get(), 1) && BN_sub_word(prime2.get(), 1) &&
                BN_mul(order.get(), prime1.get(), prime2.get(), scratch.get()) &&
                !BN_is_zero(order.get()) && !BN_is_negative(order.get()),
            SAR_RSADECERR);
    OpensslNumber exponent(
        BN_mod_inverse(nullptr, Number(key.PublicExponent).get(), order.get(), scratch.get()));
    Require(exponent != nullptr, SAR_RSADECERR);
    return exponent;
}

} // namespace

ByteView ModulusOf(const RSAPUBLICKEYBLOB &key)
{
    return ByteView(key.Modulus).Last(key.BitLen / 8);
}

OpensslKey OpensslKeyOf(const RSAPUBLICKEYBLOB &key)
{
    return MakeKey(PublicNumbers(ModulusOf(key), key.PublicExponent), EVP_PKEY_PUBLIC_KEY,
                   SAR_FAIL);
}

ByteView WithoutZeros(const ByteView &number)
{
    const uint8_t *first = std::find_if(number.begin(), number.end(), [](uint8_t b) { return b; });
    return {first, static_cast<size_t>(number.end() - first)};
}

void FillPublicKey(RSAPUBLICKEYBLOB &key, const ByteView &modulus, const ByteView &exponent)
{
    Require(modulus.size <= sizeof key.Modulus && exponent.size <= sizeof key.PublicExponent,
            SAR_FAIL);
    key = {};
    key.AlgID = SGD_RSA;
    key.BitLen = static_cast<ULONG>(modulus.size) * 8;
    std::copy(modulus.begin(), modulus.end(), std::end(key.Modulus) - modulus.size);
    std::copy(exponent.begin(), exponent.end(), std::end(key.PublicExponent) - exponent.size);
}

SecretBytes RsaPublicOperation(const RSAPUBLICKEYBLOB &key, const ByteView &number)
{
    return PublicOperation(key, RSA_NO_PADDING, number);
}

SecretBytes RsaEncrypt(const RSAPUBLICKEYBLOB &key, const ByteView &data)
{
    return PublicOperation(key, RSA_PKCS1_PADDING, data);
}

bool IsRsaSignature(const RSAPUBLICKEYBLOB &key, const ByteView &data, const ByteView &signature)
{
    const size_t length = key.BitLen / 8;
    if (data.size + kLeastRsaPadding > length)
        return false;
    SecretBytes expected(length, 0xFF);
    expected[0] = 0;
    expected[1] = 1;
    expected[length - data.size - 1] = 0;
    std::copy(data.begin(), data.end(), expected.end() - static_cast<long>(data.size));
    return RsaPublicOperation(key, signature) == expected;
}

SecretBytes RsaPrivateOperation(const RSAPRIVATEKEYBLOB &key, const ByteView &number)
{
    const size_t length = key.BitLen / 8;
    const ByteView modulus = ByteView(key.Modulus).Last(length);
    const ByteView exponent = ByteView(key.PrivateExponent).Last(length);
    const ByteView parts[] = {
        PrimeSized(key.Prime1, key.BitLen), PrimeSized(key.Prime2, key.BitLen),
        PrimeSized(key.Prime1Exponent, key.BitLen), PrimeSized(key.Prime2Exponent, key.BitLen),
        PrimeSized(key.Coefficient, key.BitLen)};
    constexpr const char *kNames[] = {OSSL_PKEY_PARAM_RSA_FACTOR1, OSSL_PKEY_PARAM_RSA_FACTOR2,
                                      OSSL_PKEY_PARAM_RSA_EXPONENT1, OSSL_PKEY_PARAM_RSA_EXPONENT2,
                                      OSSL_PKEY_PARAM_RSA_COEFFICIENT1};
    const auto isGiven = [](const ByteView &part) { return WithoutZeros(part).size > 0; };

    Numbers numbers = PublicNumbers(modulus, key.PublicExponent);
    numbers.emplace_back(OSSL_PKEY_PARAM_RSA_D,
                         isGiven(exponent) ? Number(exponent) : PrivateExponent(key));
    if (std::all_of(std::begin(parts), std::end(parts), isGiven))
        for (size_t i = 0; i < std::size(parts); ++i)
            numbers.emplace_back(kNames[i], Number(parts[i]));
    const OpensslKey made = MakeKey(numbers, EVP_PKEY_KEYPAIR, SAR_RSADECERR);
    SecretBytes result =
        Run(made, EVP_PKEY_decrypt_init, EVP_PKEY_decrypt, RSA_NO_PADDING, number, SAR_RSADECERR);
    // Numbers that don't belong together give something else.
    Require(Run(made, EVP_PKEY_encrypt_init, EVP_PKEY_encrypt, RSA_NO_PADDING, result,
                SAR_RSADECERR) == number,
            SAR_RSADECERR);
    return result;
}

SecretBytes DigestInfo(ULONG algorithm, const ByteView &digest)
{
    constexpr uint8_t kSha1[] = {0x30, 0x21, 0x30, 0x09, 0x06, 0x05, 0x2B, 0x0E,
                                 0x03, 0x02, 0x1A, 0x05, 0x00, 0x04, 0x14};
    constexpr uint8_t kSha256[] = {0x30, 0x31, 0x30, 0x0D, 0x06, 0x09, 0x60, 0x86, 0x48, 0x01,
                                   0x65, 0x03, 0x04, 0x02, 0x01, 0x05, 0x00, 0x04, 0x20};
    Require(algorithm == SGD_SHA1 || algorithm == SGD_SHA256);
    SecretBytes info = algorithm == SGD_SHA1 ? ByteView(kSha1).Copy() : ByteView(kSha256).Copy();
    Append(info, digest);
    return info;
}
