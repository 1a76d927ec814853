#pragma once

#include "didu/shared/secret_bytes.h"

// SM2 on the host, for keys that callers have. Numbers are 32 bytes, big-endian. Points come as SEC 1
// writes them and are 04, x and y when they are made here. A cipher is the point, the text and the
// digest, as the cards have it, too; a signature is r and s.
//
// Failures end the exported function, unless it catches them: SAR_INVALIDPARAMERR for what can't be
// such a thing, SAR_INDATAERR for data that don't fit the key, SAR_UNKNOWNERR for a point that lies
// elsewhere.

constexpr size_t kPointString = 65;
constexpr size_t kSm2Digest = 32, kSm2Signature = 64;
constexpr size_t kSm2CipherOverhead = kPointString + kSm2Digest;

SecretBytes tcm_ecc_encrypt(const ByteView &text, const ByteView &publicKey);
SecretBytes tcm_ecc_decrypt(const ByteView &cipher, const ByteView &privateKey);

SecretBytes tcm_ecc_signature(const ByteView &digest, const ByteView &privateKey);
void tcm_ecc_verify(const ByteView &digest, const ByteView &signature, const ByteView &publicKey);

// Signatures as messages and certificates have them: DER, a sequence of r and s
SecretBytes ToDerSignature(const ByteView &signature);
SecretBytes FromDerSignature(const ByteView &der);

SecretBytes tcm_ecc_point_from_privatekey(const ByteView &privateKey);

// What signer and key contribute to a digest that is to be signed: "Z". 1 to 8191 bytes of identity.
SecretBytes tcm_get_usrinfo_value(const ByteView &identity, const ByteView &publicKey);

extern const ByteView g_defaultIdentity; // of GM/T 0009: "1234567812345678"
