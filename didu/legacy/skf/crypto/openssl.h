#pragma once

#include "didu/legacy/skf/core/result_codes.h"
#include "didu/shared/secret_bytes.h"

#include <memory>
#include <openssl/bn.h>
#include <openssl/evp.h>
#include <openssl/x509.h>

// OpenSSL's objects with their owners.

template <auto Free>
struct OpensslFree
{
    template <typename Object>
    void operator()(Object *object) const
    {
        Free(object);
    }
};

inline void FreeOpensslBytes(uint8_t *bytes)
{
    OPENSSL_free(bytes);
}

using OpensslBytes = std::unique_ptr<uint8_t, OpensslFree<FreeOpensslBytes>>;
using OpensslNumber = std::unique_ptr<BIGNUM, OpensslFree<BN_clear_free>>;
using OpensslScratch = std::unique_ptr<BN_CTX, OpensslFree<BN_CTX_free>>;
using OpensslKey = std::unique_ptr<EVP_PKEY, OpensslFree<EVP_PKEY_free>>;
using OpensslKeyUse = std::unique_ptr<EVP_PKEY_CTX, OpensslFree<EVP_PKEY_CTX_free>>;
using OpensslDigest = std::unique_ptr<EVP_MD_CTX, OpensslFree<EVP_MD_CTX_free>>;
using OpensslCipher = std::unique_ptr<EVP_CIPHER_CTX, OpensslFree<EVP_CIPHER_CTX_free>>;
using OpensslCertificate = std::unique_ptr<X509, OpensslFree<X509_free>>;

// The DER that i2d(object, where to put it) writes.
template <typename Object, typename ToDer>
SecretBytes DerOf(Object *object, ToDer toDer)
{
    uint8_t *der = nullptr;
    const int length = toDer(object, &der);
    const OpensslBytes owner(der);
    Require(length > 0, SAR_MEMORYERR);
    return {der, der + length};
}

// For what can only fail without memory.
template <typename Object>
Object *Made(Object *object)
{
    Require(object != nullptr, SAR_MEMORYERR);
    return object;
}

inline OpensslNumber Number(const ByteView &bytes)
{
    return OpensslNumber(Made(BN_bin2bn(bytes.data, static_cast<int>(bytes.size), nullptr)));
}

// An SM2 public key; SAR_UNKNOWNERR when the point isn't on the curve.
OpensslKey OpensslKeyOf(const ByteView &point);
