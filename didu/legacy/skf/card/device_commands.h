#pragma once

#include "didu/legacy/skf/card/token.h"

// What a key tells of itself, and what concerns it as a whole.

uint32_t ZNCryptGetSCTotalSize(const Token &token);
uint32_t ZNCryptGetSCFreeSize(const Token &token);
unsigned ZNCryptGetCOSVersion(const Token &token); // two bytes
SecretBytes ZNCryptGetSerial(const Token &token);  // of the chip
SecretBytes ZNCryptGetProductSerial(const Token &token);
struct PartitionSizes
{
    uint32_t secureArea = 0, hiddenArea = 0;
};
PartitionSizes IN_GetPartitionSize(const Token &token); // none on keys that don't tell
std::string ZNCryptGetLabel(const Token &token);
void ZNCryptSetLabel(const Token &token, const std::string &label); // up to 32 characters
void HWActiveCard(const Token &token);                              // ends the making of a key

std::string ZNCryptSDKVersion();   // of these functions: "2.0.2.0"
void ZENTRO2_0_2_0(char *version); // the same, into 8 bytes

void ZNCryptGenRandom(const Token &token, uint8_t *random, size_t length);

// Proves the device key by the last random number, enciphered; replaces that key.
void ZNCryptKeyExternAuth(const Token &token, const ByteView &proof);
void ZNCryptWriteDefExternKey(const Token &token, const ByteView &key); // 16 bytes

// The bits of the rights that are given now.
uint8_t ZNCryptGetCurRight(const Token &token);

// Ends a session on the card, whether it is still there or not.
void ZNCryptCloseSession(const Token &token, CardSession kind, uint8_t session);
