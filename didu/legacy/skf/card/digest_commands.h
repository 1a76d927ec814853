#pragma once

#include "didu/legacy/skf/card/token.h"

// Digests that the card makes, at once or piece by piece in a session, of which it has few.

enum TokenDigest : unsigned
{
    kTokenSha1 = 0x3000,
    kTokenSha256 = 0x3002,
    kTokenSm3 = 0x5000,
    kTokenOtherSha256 = 0x5002,
    kTokenSha512 = 0x5003
};

SecretBytes ZNCryptDigest(const Token &token, TokenDigest algorithm, const ByteView &data);

uint8_t ZNCryptDigestInit(const Token &token, TokenDigest algorithm, const ByteView &data = {});
void ZNCryptDigestUpdate(const Token &token, uint8_t session, const ByteView &data);
// Closes the session.
SecretBytes ZNCryptDigestFinal(const Token &token, uint8_t session, const ByteView &data = {});
// What has come so far; the session goes on.
SecretBytes HWDigestGetValue(const Token &token, uint8_t session);
