#pragma once

#include "didu/shared/secret_bytes.h"

// SM2 on the host, for keys that callers have. Numbers are 32 bytes, big-endian. Points come as SEC
// 1 writes them and are 04, x and y when they are made here. A cipher is the point, the text and
// the digest, as the cards have it, too; a signature is r and s.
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

// "Z": what signer and key contribute to a digest that is to be signed. An identity has 1 to 8191
// bytes.
SecretBytes tcm_get_usrinfo_value(const ByteView &identity, const ByteView &publicKey);
// That digest: of "Z" and the message
SecretBytes tcm_get_message_hash(const ByteView &message, const ByteView &identity,
                                 const ByteView &publicKey);

extern const ByteView g_defaultIdentity; // of GM/T 0009: "1234567812345678"

// ---- Key pairs and points ----

struct Sm2KeyPair
{
    SecretBytes privateKey, publicKey;
};
Sm2KeyPair tcm_ecc_genkey();
SecretBytes tcm_ecc_point_from_privatekey(const ByteView &privateKey);
bool tcm_ecc_is_key_match(const ByteView &privateKey, const ByteView &publicKey);

bool tcm_ecc_is_point_valid(const ByteView &point);
SecretBytes tcm_ecc_point_to_uncompressed(const ByteView &point); // empty when it isn't valid

// ---- Agreement on a key, after GM/T 0003.3 ----

struct Sm2Exchange
{
    bool begins; // the other one answers
    ByteView privateKey, temporaryPrivateKey, temporaryKey;
    ByteView peerKey, peerTemporaryKey;
    ByteView identityValue, peerIdentityValue; // "Z" of both
};
struct Sm2AgreedKey
{
    SecretBytes key;                             // 16 bytes
    SecretBytes respondersProof, beginnersProof; // "S1" and "Sa": to be sent, and compared
};
Sm2AgreedKey tcm_ecc_exchange(const Sm2Exchange &exchange);
