#pragma once

#include "didu/legacy/skf/crypto/openssl.h"
#include "didu/legacy/skf/skf.h"

#include <openssl/pkcs7.h>
#include <optional>

// Signed messages: PKCS #7 for RSA, and the same with other names after GM/T 0010 for SM2.

using OpensslMessage = std::unique_ptr<PKCS7, OpensslFree<PKCS7_free>>;
using SignedData = std::unique_ptr<PKCS7_SIGNED, OpensslFree<PKCS7_SIGNED_free>>;

constexpr char kSm2SignedData[] = "1.2.156.10197.6.1.4.2.2", kSm2Data[] = "1.2.156.10197.6.1.4.2.1";
constexpr char kSm3[] = "1.2.156.10197.1.401.1", kSm3Short[] = "1.2.156.10197.1.401";
// Signatures: as it is written here, and as others name it
constexpr char kSm2Signing[] = "1.2.156.10197.1.301.1", kSm2[] = "1.2.156.10197.1.301",
               kSm2WithSm3[] = "1.2.156.10197.1.501";

struct MessageToWrite
{
    bool isSm2;
    ULONG algorithm; // of the digest
    X509 *certificate;
    ByteView signature;
    ByteView content;
    bool isAttached;
};
SecretBytes WriteMessage(const MessageToWrite &message);

// Both end with SAR_INVALIDPARAMERR when it is no such message.
struct MessageRead
{
    SignedData data;
    std::optional<SecretBytes> content; // when it is attached
};
MessageRead ReadMessage(const ByteView &der);
// The certificate of whoever signed, after all signatures were found to be good. SAR_INDATAERR and
// SAR_FAIL for wrong ones of SM2 and RSA.
const X509 *VerifySigners(const PKCS7_SIGNED &data, const ByteView &content);
