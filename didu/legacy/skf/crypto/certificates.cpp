#include "didu/legacy/skf/crypto/certificates.h"

#include <openssl/core_names.h>

OpensslCertificate ParseCertificate(const ByteView &der, ULONG code)
{
    const uint8_t *at = der.data;
    OpensslCertificate certificate(d2i_X509(nullptr, &at, static_cast<long>(der.size)));
    Require(certificate != nullptr, code);
    return certificate;
}

SecretBytes KeyNumberIn(const X509 &certificate)
{
    if (const std::optional<RSAPUBLICKEYBLOB> key = RsaKeyIn(certificate))
        return ModulusOf(*key).Copy();
    const ASN1_BIT_STRING *bits = X509_get0_pubkey_bitstr(&certificate);
    const uint8_t *data = ASN1_STRING_get0_data(bits);
    return {data, data + ASN1_STRING_length(bits)};
}

std::optional<RSAPUBLICKEYBLOB> RsaKeyIn(const X509 &certificate)
{
    const EVP_PKEY *key = X509_get0_pubkey(&certificate);
    if (!key || !EVP_PKEY_is_a(key, "RSA"))
        return std::nullopt;
    const auto number = [&](const char *name) {
        BIGNUM *value = nullptr;
        Require(EVP_PKEY_get_bn_param(key, name, &value) > 0, SAR_FAIL);
        const OpensslNumber owner(value);
        SecretBytes bytes(static_cast<size_t>(BN_num_bytes(value)));
        BN_bn2bin(value, bytes.data());
        return bytes;
    };
    RSAPUBLICKEYBLOB blob{};
    FillPublicKey(blob, number(OSSL_PKEY_PARAM_RSA_N), number(OSSL_PKEY_PARAM_RSA_E));
    return blob;
}
