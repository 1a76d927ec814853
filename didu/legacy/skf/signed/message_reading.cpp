/*
 * Takes signed messages apart and checks their signatures. ReadMessage decodes the DER, gets the
 * signed data out of a PKCS #7 or GM/T 0010 wrapping and adds the content if it is attached.
 * VerifySigners then needs those data and the content, which for a detached message has to come
 * from elsewhere. It goes through the signers one by one, and the key in the signer's certificate
 * decides between the RSA and the SM2 check. A failed check leaves at once, so a returned
 * certificate means that all signatures matched.
 */
#include "didu/legacy/skf/crypto/certificates.h"
#include "didu/legacy/skf/crypto/digests.h"
#include "didu/legacy/skf/crypto/rsa.h"
#include "didu/legacy/skf/crypto/sm2.h"
#include "didu/legacy/skf/signed/messages.h"

#include <cstring>
#include <openssl/objects.h>

namespace
{

bool Is(const ASN1_OBJECT *name, const char *expected)
{
    char text[80];
    // The closing 1 asks for the dotted number even where OpenSSL knows a name, so `expected` has
    // to be dotted as well.
    OBJ_obj2txt(text, sizeof text, name, 1);
    return strcmp(text, expected) == 0;
}

SecretBytes BytesOf(const ASN1_STRING *text)
{
    const uint8_t *data = ASN1_STRING_get0_data(text);
    return {data, data + ASN1_STRING_length(text)};
}

// Whoever is named as the signer; some messages name nobody that they bring.
X509 *CertificateOf(const PKCS7_SIGNER_INFO &signer, STACK_OF(X509) * certificates)
{
    X509 *named = X509_find_by_issuer_and_serial(certificates, signer.issuer_and_serial->issuer,
                                                 signer.issuer_and_serial->serial);
    // ReadMessage has made sure that there is a first certificate. It still belongs to the stack.
    return named ? named : sk_X509_value(certificates, 0);
}

ULONG DigestOfSigner(const PKCS7_SIGNER_INFO &signer, bool isSm2)
{
    const ASN1_OBJECT *name = nullptr;
    X509_ALGOR_get0(&name, nullptr, nullptr, signer.digest_alg);
    if (isSm2) {
        // SM3 goes by two numbers in such messages, and both mean the same digest here.
        Require(Is(name, kSm3) || Is(name, kSm3Short));
        return SGD_SM3;
    }
    const int number = OBJ_obj2nid(name);
    Require(number == NID_sha1 || number == NID_sha256, SAR_NOTSUPPORTYETERR);
    return number == NID_sha1 ? SGD_SHA1 : SGD_SHA256;
}

// The content itself, or attributes of the signer that have its digest among them
SecretBytes SignedBytes(const PKCS7_SIGNER_INFO &signer, ULONG algorithm, const ByteView &content,
                        ULONG codeWhenWrong)
{
    // Without attributes the signature is over the content directly.
    if (!signer.auth_attr || sk_X509_ATTRIBUTE_num(signer.auth_attr) == 0)
        return content.Copy();
    // With attributes the signature covers only them. The digest among them is the one tie to the
    // content, so it has to be compared, or changed content would go unnoticed.
    const ASN1_TYPE *digest = PKCS7_get_signed_attribute(&signer, NID_pkcs9_messageDigest);
    Require(digest && digest->type == V_ASN1_OCTET_STRING &&
                BytesOf(digest->value.octet_string) == DigestOf(algorithm, content),
            codeWhenWrong);
    // Within the message the attributes have a tag of their own, but they are signed as a SET.
    // PKCS7_ATTR_VERIFY writes that tag and keeps the order in which they were read; sorting them
    // could change the signed bytes.
    return DerOf(signer.auth_attr, [](STACK_OF(X509_ATTRIBUTE) * attributes, uint8_t * *der) {
        return ASN1_item_i2d(reinterpret_cast<ASN1_VALUE *>(attributes), der,
                             ASN1_ITEM_rptr(PKCS7_ATTR_VERIFY));
    });
}

void VerifySm2(const PKCS7_SIGNER_INFO &signer, const SecretBytes &point, const ByteView &content)
{
    const ULONG algorithm = DigestOfSigner(signer, true);
    const ASN1_OBJECT *signature = signer.digest_enc_alg->algorithm;
    // Writers differ in what they call an SM2 signature, so three names are accepted.
    Require(Is(signature, kSm2Signing) || Is(signature, kSm2) || Is(signature, kSm2WithSm3));
    const SecretBytes bytes = SignedBytes(signer, algorithm, content, SAR_INDATAERR);
    // The attribute's digest is plain SM3 over the content, while the signed one also takes in the
    // identity and the public key. The two cannot stand in for each other.
    tcm_ecc_verify(tcm_get_message_hash(bytes, g_defaultIdentity, point),
                   FromDerSignature(BytesOf(signer.enc_digest)), point);
}

void VerifyRsa(const PKCS7_SIGNER_INFO &signer, const RSAPUBLICKEYBLOB &key,
               const ByteView &content)
{
    const ULONG algorithm = DigestOfSigner(signer, false);
    const SecretBytes bytes = SignedBytes(signer, algorithm, content, SAR_FAIL);
    // An RSA signature of this kind holds the digest together with the name of its algorithm,
    // which DigestInfo puts before it.
    Require(IsRsaSignature(key, DigestInfo(algorithm, DigestOf(algorithm, bytes)),
                           BytesOf(signer.enc_digest)),
            SAR_FAIL);
}

// The signed data of GM/T 0010 are of a type that OpenSSL leaves as it is.
SignedData SignedDataIn(PKCS7 &message)
{
    if (PKCS7_type_is_signed(&message)) {
        SignedData data(message.d.sign);
        // The data have a new owner now; without this line they would be freed again with the
        // message.
        message.d.sign = nullptr;
        return data;
    }
    Require(Is(message.type, kSm2SignedData) && message.d.other &&
            message.d.other->type == V_ASN1_SEQUENCE);
    // For a sequence OpenSSL keeps the whole encoding, tag and length included, so it can be
    // decoded as it stands.
    const ASN1_STRING *sequence = message.d.other->value.sequence;
    const uint8_t *at = ASN1_STRING_get0_data(sequence);
    return SignedData(d2i_PKCS7_SIGNED(nullptr, &at, ASN1_STRING_length(sequence)));
}

// No value means detached. Attached content of zero bytes comes back as an empty array instead,
// and callers can tell the two apart.
std::optional<SecretBytes> ContentIn(const PKCS7 &content)
{
    const bool isOther = !PKCS7_type_is_data(&content);
    const ASN1_STRING *octets = isOther ? nullptr : content.d.data;
    if (isOther && content.d.other) {
        Require(content.d.other->type == V_ASN1_OCTET_STRING);
        octets = content.d.other->value.octet_string;
    }
    return octets ? std::optional(BytesOf(octets)) : std::nullopt;
}

} // namespace

MessageRead ReadMessage(const ByteView &der)
{
    // A copy, because d2i_PKCS7 moves the pointer forward.
    const uint8_t *at = der.data;
    const OpensslMessage message(d2i_PKCS7(nullptr, &at, static_cast<long>(der.size)));
    Require(message != nullptr);
    SignedData data = SignedDataIn(*message);
    // VerifySigners relies on this: with no signer its loop would not run and it would return
    // null.
    Require(data && data->contents && sk_PKCS7_SIGNER_INFO_num(data->signer_info) > 0 &&
            sk_X509_num(data->cert) > 0);
    std::optional<SecretBytes> content = ContentIn(*data->contents);
    return {std::move(data), std::move(content)};
}

const X509 *VerifySigners(const PKCS7_SIGNED &data, const ByteView &content)
{
    const X509 *certificate = nullptr;
    for (int i = 0; i < sk_PKCS7_SIGNER_INFO_num(data.signer_info); ++i) {
        const PKCS7_SIGNER_INFO &signer = *sk_PKCS7_SIGNER_INFO_value(data.signer_info, i);
        certificate = CertificateOf(signer, data.cert);
        // A certificate without an RSA key is taken for one of SM2.
        if (const std::optional<RSAPUBLICKEYBLOB> key = RsaKeyIn(*certificate))
            VerifyRsa(signer, *key, content);
        else
            VerifySm2(signer, KeyNumberIn(*certificate), content);
    }
    // With several signers this is the certificate of the last. It belongs to `data` and must not
    // be used after that is freed.
    return certificate;
}
