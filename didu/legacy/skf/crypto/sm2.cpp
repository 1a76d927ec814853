#include "didu/legacy/skf/crypto/sm2.h"

#include "didu/legacy/skf/crypto/digests.h"
#include "didu/legacy/skf/crypto/sm2_points.h"

#include <algorithm>
#include <climits>
#include <mutex>
#include <openssl/asn1t.h>
#include <openssl/core_names.h>
#include <openssl/ec.h>
#include <openssl/params.h>

namespace
{

constexpr size_t kNumber = 32;
constexpr size_t kLongestIdentity = 8191; // its length in bits has two bytes
constexpr char kCurve[] = "SM2";

// What every identity is digested with: a, b and the curve's base point.
constexpr uint8_t kCurveNumbers[] = {
    0xFF, 0xFF, 0xFF, 0xFE, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF,
    0xFF, 0xFF, 0xFF, 0xFF, 0x00, 0x00, 0x00, 0x00, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFC,
    0x28, 0xE9, 0xFA, 0x9E, 0x9D, 0x9F, 0x5E, 0x34, 0x4D, 0x5A, 0x9E, 0x4B, 0xCF, 0x65, 0x09, 0xA7,
    0xF3, 0x97, 0x89, 0xF5, 0x15, 0xAB, 0x8F, 0x92, 0xDD, 0xBC, 0xBD, 0x41, 0x4D, 0x94, 0x0E, 0x93,
    0x32, 0xC4, 0xAE, 0x2C, 0x1F, 0x19, 0x81, 0x19, 0x5F, 0x99, 0x04, 0x46, 0x6A, 0x39, 0xC9, 0x94,
    0x8F, 0xE3, 0x0B, 0xBF, 0xF2, 0x66, 0x0B, 0xE1, 0x71, 0x5A, 0x45, 0x89, 0x33, 0x4C, 0x74, 0xC7,
    0xBC, 0x37, 0x36, 0xA2, 0xF4, 0xF6, 0x77, 0x9C, 0x59, 0xBD, 0xCE, 0xE3, 0x6B, 0x69, 0x21, 0x53,
    0xD0, 0xA9, 0x87, 0x7C, 0xC6, 0x2A, 0x47, 0x40, 0x02, 0xDF, 0x32, 0xE5, 0x21, 0x39, 0xF0, 0xA0};

// A cipher as OpenSSL has it
struct Sm2Cipher
{
    ASN1_INTEGER *x, *y;
    ASN1_OCTET_STRING *digest, *text;
};

ASN1_SEQUENCE(Sm2Cipher) = {
    ASN1_SIMPLE(Sm2Cipher, x, ASN1_INTEGER), ASN1_SIMPLE(Sm2Cipher, y, ASN1_INTEGER),
    ASN1_SIMPLE(Sm2Cipher, digest, ASN1_OCTET_STRING),
    ASN1_SIMPLE(Sm2Cipher, text, ASN1_OCTET_STRING)} static_ASN1_SEQUENCE_END(Sm2Cipher);

void FreeCipher(Sm2Cipher *cipher)
{
    ASN1_item_free(reinterpret_cast<ASN1_VALUE *>(cipher), ASN1_ITEM_rptr(Sm2Cipher));
}
using CipherRecord = std::unique_ptr<Sm2Cipher, OpensslFree<FreeCipher>>;
using SignatureRecord = std::unique_ptr<ECDSA_SIG, OpensslFree<ECDSA_SIG_free>>;

void AppendNumber(SecretBytes &to, const BIGNUM *number)
{
    uint8_t bytes[kNumber];
    Require(BN_bn2binpad(number, bytes, kNumber) == kNumber, SAR_UNKNOWNERR);
    Append(to, bytes);
}

OpensslKey MakeKey(int selection, OSSL_PARAM number)
{
    char curve[] = "SM2";
    OSSL_PARAM parameters[] = {
        OSSL_PARAM_construct_utf8_string(OSSL_PKEY_PARAM_GROUP_NAME, curve, 0), number,
        OSSL_PARAM_construct_end()};
    const OpensslKeyUse maker(Made(EVP_PKEY_CTX_new_from_name(nullptr, kCurve, nullptr)));
    EVP_PKEY *key = nullptr;
    Require(EVP_PKEY_fromdata_init(maker.get()) > 0 &&
                EVP_PKEY_fromdata(maker.get(), &key, selection, parameters) > 0,
            SAR_UNKNOWNERR);
    return OpensslKey(key);
}

OpensslKey PrivateKey(const ByteView &number)
{
    Require(number.size >= 1 && number.size <= kNumber);
    SecretBytes reversed(number.begin(), number.end()); // OpenSSL wants it as the machine has it
    std::reverse(reversed.begin(), reversed.end());
    return MakeKey(EVP_PKEY_KEYPAIR, OSSL_PARAM_construct_BN(OSSL_PKEY_PARAM_PRIV_KEY,
                                                             reversed.data(), reversed.size()));
}

OpensslKeyUse UseOf(const OpensslKey &key)
{
    return OpensslKeyUse(Made(EVP_PKEY_CTX_new_from_pkey(nullptr, key.get(), nullptr)));
}

// Where the key stream was nothing but zeros, the text stands there readable. Then the standard
// takes another secret number, and refuses such a cipher.
bool IsReadable(const ByteView &cipher, const ByteView &text)
{
    return cipher.From(kPointString).First(text.size) == text;
}

SecretBytes ToCardForm(const SecretBytes &der)
{
    const uint8_t *at = der.data();
    const CipherRecord record(reinterpret_cast<Sm2Cipher *>(
        ASN1_item_d2i(nullptr, &at, static_cast<long>(der.size()), ASN1_ITEM_rptr(Sm2Cipher))));
    Require(record != nullptr, SAR_UNKNOWNERR);
    SecretBytes cipher{0x04};
    cipher.reserve(der.size());
    for (const ASN1_INTEGER *number : {record->x, record->y})
        AppendNumber(cipher, OpensslNumber(Made(ASN1_INTEGER_to_BN(number, nullptr))).get());
    for (const ASN1_OCTET_STRING *bytes : {record->text, record->digest})
        Append(cipher,
               {ASN1_STRING_get0_data(bytes), static_cast<size_t>(ASN1_STRING_length(bytes))});
    return cipher;
}

SecretBytes FromCardForm(const ByteView &cipher)
{
    const CipherRecord record(
        Made(reinterpret_cast<Sm2Cipher *>(ASN1_item_new(ASN1_ITEM_rptr(Sm2Cipher)))));
    const ByteView x = cipher.From(1).First(kNumber), y = cipher.From(1 + kNumber).First(kNumber);
    const ByteView text = cipher.From(kPointString).First(cipher.size - kSm2CipherOverhead);
    Made(BN_to_ASN1_INTEGER(Number(x).get(), record->x));
    Made(BN_to_ASN1_INTEGER(Number(y).get(), record->y));
    Require(ASN1_OCTET_STRING_set(record->text, text.data, static_cast<int>(text.size)) &&
                ASN1_OCTET_STRING_set(record->digest, cipher.Last(kSm2Digest).data, kSm2Digest),
            SAR_MEMORYERR);
    return DerOf(record.get(), [](Sm2Cipher *written, uint8_t **der) {
        return ASN1_item_i2d(reinterpret_cast<ASN1_VALUE *>(written), der,
                             ASN1_ITEM_rptr(Sm2Cipher));
    });
}

SecretBytes EncryptOnce(const OpensslKey &key, const ByteView &text)
{
    const OpensslKeyUse use = UseOf(key);
    size_t length = 0;
    Require(EVP_PKEY_encrypt_init(use.get()) > 0 &&
                EVP_PKEY_encrypt(use.get(), nullptr, &length, text.data, text.size) > 0,
            SAR_UNKNOWNERR);
    SecretBytes der(length);
    Require(EVP_PKEY_encrypt(use.get(), der.data(), &length, text.data, text.size) > 0,
            SAR_UNKNOWNERR);
    der.resize(length);
    return ToCardForm(der);
}

} // namespace

// Building a key takes a tenth of a verification, and signatures of one signer come in rows: the
// last key is kept.
OpensslKey OpensslKeyOf(const ByteView &point)
{
    static std::mutex mutex;
    static SecretBytes &lastPoint = *new SecretBytes;
    static EVP_PKEY *lastKey = nullptr;
    const std::lock_guard<std::mutex> lock(mutex);
    if (!lastKey || !(point == lastPoint)) {
        SecretBytes whole = WholePointString(point);
        OpensslKey key = MakeKey(
            EVP_PKEY_PUBLIC_KEY,
            OSSL_PARAM_construct_octet_string(OSSL_PKEY_PARAM_PUB_KEY, whole.data(), whole.size()));
        lastPoint = point.Copy();
        EVP_PKEY_free(lastKey);
        lastKey = key.release();
    }
    EVP_PKEY_up_ref(lastKey);
    return OpensslKey(lastKey);
}

static constexpr uint8_t kDefaultIdentity[] = {'1', '2', '3', '4', '5', '6', '7', '8',
                                               '1', '2', '3', '4', '5', '6', '7', '8'};
const ByteView g_defaultIdentity = kDefaultIdentity;

SecretBytes tcm_ecc_encrypt(const ByteView &text, const ByteView &publicKey)
{
    Require(text.size >= 1 && text.size <= INT_MAX / 2);
    const OpensslKey key = OpensslKeyOf(publicKey);
    SecretBytes cipher;
    do
        cipher = EncryptOnce(key, text);
    while (IsReadable(cipher, text));
    return cipher;
}

SecretBytes tcm_ecc_decrypt(const ByteView &cipher, const ByteView &privateKey)
{
    Require(cipher.size > kSm2CipherOverhead && cipher.size <= INT_MAX / 2);
    const OpensslKeyUse use = UseOf(PrivateKey(privateKey));
    const SecretBytes point = WholePointString(cipher.First(kPointString));
    const SecretBytes der = FromCardForm(cipher);
    SecretBytes text(der.size());
    size_t length = text.size();
    Require(EVP_PKEY_decrypt_init(use.get()) > 0, SAR_UNKNOWNERR);
    if (EVP_PKEY_decrypt(use.get(), text.data(), &length, der.data(), der.size()) <= 0)
        Fail(tcm_ecc_is_point_valid(point) ? SAR_INDATAERR : SAR_UNKNOWNERR);
    text.resize(length);
    Require(length == cipher.size - kSm2CipherOverhead && !IsReadable(cipher, text),
            SAR_UNKNOWNERR);
    return text;
}

// Between 0 and the order less 1. With that one OpenSSL would look for a signature without end.
static bool CanSign(const ByteView &privateKey)
{
    const OpensslNumber next = Number(privateKey);
    return !BN_is_zero(next.get()) && BN_add_word(next.get(), 1) &&
           BN_cmp(next.get(), EC_GROUP_get0_order(SM2Curve())) < 0;
}

SecretBytes tcm_ecc_signature(const ByteView &digest, const ByteView &privateKey)
{
    Require(digest.size >= 1 && digest.size <= INT_MAX);
    Require(CanSign(privateKey), SAR_UNKNOWNERR);
    // Longer and shorter ones count as the number that they are.
    const OpensslScratch scratch(Made(BN_CTX_new()));
    const OpensslNumber number = Number(digest);
    Require(BN_nnmod(number.get(), number.get(), EC_GROUP_get0_order(SM2Curve()), scratch.get()) ==
                1,
            SAR_MEMORYERR);
    SecretBytes signedNumber;
    AppendNumber(signedNumber, number.get());

    const OpensslKeyUse use = UseOf(PrivateKey(privateKey));
    uint8_t der[kSm2Signature + 16];
    size_t length = sizeof der;
    Require(EVP_PKEY_sign_init(use.get()) > 0 &&
                EVP_PKEY_sign(use.get(), der, &length, signedNumber.data(), kNumber) > 0,
            SAR_UNKNOWNERR);
    return FromDerSignature({der, length});
}

SecretBytes ToDerSignature(const ByteView &signature)
{
    Require(signature.size == kSm2Signature);
    const SignatureRecord record(Made(ECDSA_SIG_new()));
    ECDSA_SIG_set0(record.get(), Number(signature.First(kNumber)).release(),
                   Number(signature.Last(kNumber)).release());
    return DerOf(record.get(), i2d_ECDSA_SIG);
}

SecretBytes FromDerSignature(const ByteView &der)
{
    const uint8_t *at = der.data;
    const SignatureRecord record(d2i_ECDSA_SIG(nullptr, &at, static_cast<long>(der.size)));
    Require(record != nullptr);
    SecretBytes signature;
    AppendNumber(signature, ECDSA_SIG_get0_r(record.get()));
    AppendNumber(signature, ECDSA_SIG_get0_s(record.get()));
    return signature;
}

void tcm_ecc_verify(const ByteView &digest, const ByteView &signature, const ByteView &publicKey)
{
    Require(digest.size == kSm2Digest && signature.size == kSm2Signature);
    const SecretBytes der = ToDerSignature(signature);
    const OpensslKeyUse use = UseOf(OpensslKeyOf(publicKey));
    Require(EVP_PKEY_verify_init(use.get()) > 0, SAR_UNKNOWNERR);
    Require(EVP_PKEY_verify(use.get(), der.data(), der.size(), digest.data, digest.size) == 1,
            SAR_INDATAERR);
}

SecretBytes tcm_get_usrinfo_value(const ByteView &identity, const ByteView &publicKey)
{
    Require(identity.size >= 1 && identity.size <= kLongestIdentity);
    uint8_t point[kPointString];
    size_t length = 0;
    const OpensslKey key = OpensslKeyOf(publicKey);
    Require(EVP_PKEY_get_octet_string_param(key.get(), OSSL_PKEY_PARAM_ENCODED_PUBLIC_KEY, point,
                                            sizeof point, &length) > 0 &&
                length == kPointString,
            SAR_UNKNOWNERR);
    const unsigned bits = static_cast<unsigned>(identity.size) * 8;
    SecretBytes all = {static_cast<uint8_t>(bits >> 8), static_cast<uint8_t>(bits)};
    Append(all, identity);
    Append(all, kCurveNumbers);
    Append(all, ByteView(point).From(1));
    return DigestOf(SGD_SM3, all);
}

SecretBytes tcm_get_message_hash(const ByteView &message, const ByteView &identity,
                                 const ByteView &publicKey)
{
    Digest digest(SGD_SM3);
    digest.Update(tcm_get_usrinfo_value(identity, publicKey));
    digest.Update(message);
    return digest.Final();
}
