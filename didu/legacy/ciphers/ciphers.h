#pragma once

#include "didu/shared/sm3.h"
#include "didu/shared/sm4.h"

#include <cstdint>

// Digests and ciphers without a cryptographic library, as the Windows builds need them: SHA-1
// (FIPS 180), SM3 with HMAC and the key derivation of GM/T 0003, and SM4. Compiled into each
// library of the older generation and never exported: a host program has its own functions of these
// names.

struct SHA1Context
{
    uint32_t Message_Digest[5];
    uint32_t Length_Low, Length_High; // bits so far
    uint8_t Message_Block[64];
    int Message_Block_Index;
    int Computed;  // the padding has been applied
    int Corrupted; // there was input after that, or too much
};

void SHA1Reset(SHA1Context *context);
void SHA1Input(SHA1Context *context, const unsigned char *message_array, unsigned int length);
int SHA1Result(SHA1Context *context); // 1, or 0 for a corrupted one
void SHA1(const unsigned char *pbIn, int nLen, unsigned char *pbHash);

// These give 0, or 1 for bad arguments.
int tcm_sch_hash(unsigned int datalen_in, const unsigned char *pdata_in, unsigned char *digest);
int tcm_hmac(const unsigned char *text, unsigned int text_len, const unsigned char *key,
             unsigned int key_len, unsigned char *digest);
int tcm_kdf(unsigned char *key, int klen, const unsigned char *z, int zlen);

// SM4 in ECB and CBC mode without padding: lengths are multiples of 16. Input and output may be the
// same place.
int SMS4EncryptECB(const unsigned char *pbKey, const unsigned char *pbInData,
                   unsigned int uInDataLen, unsigned char *pbOutData);
int SMS4DecryptECB(const unsigned char *pbKey, const unsigned char *pbInData,
                   unsigned int uInDataLen, unsigned char *pbOutData);
unsigned int tcm_sms4_encrypt(const unsigned char *IV, const unsigned char *input,
                              unsigned int inputLen, unsigned char *output,
                              const unsigned char *key);
unsigned int tcm_sms4_decrypt(const unsigned char *IV, const unsigned char *input,
                              unsigned int inputLen, unsigned char *output,
                              const unsigned char *key);
