#pragma once

#include "didu/legacy/skf/crypto/openssl.h"
#include "didu/legacy/skf/skf.h"

// RSA on the host, for keys that callers have. Failures end the exported function, with SAR_FAIL
// for public keys and SAR_RSADECERR for private ones.

constexpr size_t kLeastRsaPadding = 11;

inline bool IsRsaLength(ULONG bits)
{
    return bits == 1024 || bits == 2048;
}

// Big numbers stand at the end of their fields; BitLen must have been checked.
ByteView ModulusOf(const RSAPUBLICKEYBLOB &key);
ByteView WithoutZeros(const ByteView &number); // IN_GetLen
void FillPublicKey(RSAPUBLICKEYBLOB &key, const ByteView &modulus, const ByteView &exponent);

OpensslKey OpensslKeyOf(const RSAPUBLICKEYBLOB &key);

// IN_RSAPublicKeyOperation: a whole number as it is, or shorter data padded for encipherment.
SecretBytes RsaPublicOperation(const RSAPUBLICKEYBLOB &key, const ByteView &number);
SecretBytes RsaEncrypt(const RSAPUBLICKEYBLOB &key, const ByteView &data);

// Whether it is a signature for that data, usually a DigestInfo, with padding of PKCS #1 v1.5.
bool IsRsaSignature(const RSAPUBLICKEYBLOB &key, const ByteView &data, const ByteView &signature);

// The private exponent is worked out when the record has none; a wrong result doesn't get out.
SecretBytes RsaPrivateOperation(const RSAPRIVATEKEYBLOB &key, const ByteView &number);

// A digest with the name of its algorithm (SHA-1 or SHA-256, else SAR_INVALIDPARAMERR), as it is
// signed.
SecretBytes DigestInfo(ULONG algorithm, const ByteView &digest);
