/*
 * Puts a signature made beforehand into a signed message with one signer, and encodes it. Build
 * fills the inner part with digest name, content, certificate and signer; WriteMessage wraps it,
 * directly for RSA and as an already encoded sequence for SM2. Many OpenSSL objects pass through
 * here as bare pointers: once set or pushed they belong to their parent, which frees them.
 */
#include "didu/legacy/skf/signed/messages.h"

#include <openssl/objects.h>

namespace
{

void SetAlgorithm(X509_ALGOR *algorithm, ASN1_OBJECT *name)
{
    Require(X509_ALGOR_set0(algorithm, Made(name), V_ASN1_NULL, nullptr) > 0, SAR_MEMORYERR);
}

// SM2 always goes with SM3, whatever `algorithm` says. For RSA, everything but SGD_SHA1 is named
// SHA-256.
ASN1_OBJECT *DigestName(const MessageToWrite &message)
{
    return message.isSm2                   ? OBJ_txt2obj(kSm3, 1)
           : message.algorithm == SGD_SHA1 ? OBJ_nid2obj(NID_sha1)
                                           : OBJ_nid2obj(NID_sha256);
}

ASN1_OCTET_STRING *Octets(const ByteView &bytes)
{
    ASN1_OCTET_STRING *octets = Made(ASN1_OCTET_STRING_new());
    if (!ASN1_OCTET_STRING_set(octets, bytes.data, static_cast<int>(bytes.size))) {
        // Nothing owns the string yet, so it has to be freed by hand before leaving.
        ASN1_OCTET_STRING_free(octets);
        Fail(SAR_MEMORYERR);
    }
    return octets;
}

// OpenSSL knows the types of PKCS #7; those of GM/T 0010 are others to it.
void SetOther(PKCS7 *to, const char *type, int tag, void *value)
{
    to->type = Made(OBJ_txt2obj(type, 1));
    // A detached message has the type but no content, and ContentIn reads it back as no value.
    if (!value)
        return;
    to->d.other = Made(ASN1_TYPE_new());
    ASN1_TYPE_set(to->d.other, tag, value);
}

void SetContent(PKCS7 *to, const MessageToWrite &message)
{
    ASN1_OCTET_STRING *content = message.isAttached ? Octets(message.content) : nullptr;
    if (message.isSm2) {
        SetOther(to, kSm2Data, V_ASN1_OCTET_STRING, content);
        return;
    }
    to->type = OBJ_nid2obj(NID_pkcs7_data);
    // Null when detached, as in the SM2 case.
    to->d.data = content;
}

void AddSigner(PKCS7_SIGNED *to, const MessageToWrite &message)
{
    PKCS7_SIGNER_INFO *signer = Made(PKCS7_SIGNER_INFO_new());
    // Pushed while still empty: from here on the signed data own it, and a failure below frees it
    // with them.
    Require(sk_PKCS7_SIGNER_INFO_push(to->signer_info, signer) > 0, SAR_MEMORYERR);
    // Issuer and serial number are what a reader finds the signer's certificate by.
    Require(ASN1_INTEGER_set(signer->version, 1) &&
                X509_NAME_set(&signer->issuer_and_serial->issuer,
                              X509_get_issuer_name(message.certificate)) &&
                ASN1_STRING_copy(signer->issuer_and_serial->serial,
                                 X509_get0_serialNumber(message.certificate)),
            SAR_MEMORYERR);
    SetAlgorithm(signer->digest_alg, DigestName(message));
    SetAlgorithm(signer->digest_enc_alg,
                 message.isSm2 ? OBJ_txt2obj(kSm2Signing, 1) : OBJ_nid2obj(NID_rsaEncryption));
    // No signed attributes are added, so the signature must have been made over the content
    // itself.
    Require(ASN1_OCTET_STRING_set(signer->enc_digest, message.signature.data,
                                  static_cast<int>(message.signature.size)),
            SAR_MEMORYERR);
}

SignedData Build(const MessageToWrite &message)
{
    SignedData data(Made(PKCS7_SIGNED_new()));
    X509_ALGOR *digest = Made(X509_ALGOR_new());
    Require(ASN1_INTEGER_set(data->version, 1) && sk_X509_ALGOR_push(data->md_algs, digest) > 0,
            SAR_MEMORYERR);
    SetAlgorithm(digest, DigestName(message));
    SetContent(data->contents, message);
    data->cert = Made(sk_X509_new_null());
    // The stack keeps just the pointer and later frees one reference, so it gets one of its own
    // and the caller's stays valid.
    Require(X509_up_ref(message.certificate) && sk_X509_push(data->cert, message.certificate) > 0,
            SAR_MEMORYERR);
    AddSigner(data.get(), message);
    return data;
}

} // namespace

SecretBytes WriteMessage(const MessageToWrite &message)
{
    SignedData data = Build(message);
    const OpensslMessage whole(Made(PKCS7_new()));
    if (message.isSm2) {
        // The encoding goes in with its tag and length, as OpenSSL expects for a sequence. `data`
        // was only read and is freed at the end.
        ASN1_STRING *sequence = Octets(DerOf(data.get(), i2d_PKCS7_SIGNED));
        SetOther(whole.get(), kSm2SignedData, V_ASN1_SEQUENCE, sequence);
    } else {
        whole->type = OBJ_nid2obj(NID_pkcs7_signed);
        // Here the structure itself moves into the message, so `data` has to let go of it.
        whole->d.sign = data.release();
    }
    return DerOf(whole.get(), i2d_PKCS7);
}
