#pragma once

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
void SHA1(unsigned char *pbIn, int nLen, unsigned char *pbHash);

struct sch_context
{
    uint32_t total[2]; // bytes so far, low word first
    uint32_t state[8];
    uint8_t buffer[64];
};

// Those that give a number give 0, or 1 for bad arguments.
void tcm_sch_starts(sch_context *context);
void tcm_sch_update(sch_context *context, unsigned char *input, unsigned int length);
void tcm_sch_finish(sch_context *context, unsigned char *digest);
int tcm_sch_hash(unsigned int datalen_in, unsigned char *pdata_in, unsigned char *digest);
int tcm_hmac(unsigned char *text, unsigned int text_len, unsigned char *key, unsigned int key_len,
             unsigned char *digest);
int tcm_kdf(unsigned char *key, int klen, unsigned char *z, int zlen);

int SMS4KeyExpansion(unsigned char *pbKey, unsigned int *puRK);
int SMS4EncryptECB(unsigned char *pbKey, unsigned char *pbInData, unsigned int uInDataLen,
                   unsigned char *pbOutData);
int SMS4DecryptECB(unsigned char *pbKey, unsigned char *pbInData, unsigned int uInDataLen,
                   unsigned char *pbOutData);
unsigned int tcm_sms4_encrypt(unsigned char *IV, unsigned char *input, unsigned int inputLen,
                              unsigned char *output, unsigned char *key);
unsigned int tcm_sms4_decrypt(unsigned char *IV, unsigned char *input, unsigned int inputLen,
                              unsigned char *output, unsigned char *key);
