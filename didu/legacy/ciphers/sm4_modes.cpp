#include "didu/legacy/ciphers/ciphers.h"
#include "didu/shared/secret_memory.h"

#include <algorithm>
#include <cstring>

namespace
{

constexpr unsigned int kBlock = 16;

class RoundKeys
{
public:
    RoundKeys(const unsigned char *key, bool decrypts)
    {
        SMS4KeyExpansion(key, m_keys);
        if (decrypts)
            std::reverse(m_keys, m_keys + kSm4Rounds);
    }
    ~RoundKeys() { WipeMemory(m_keys, sizeof m_keys); }
    void Apply(const unsigned char *input, unsigned char *output) const
    {
        SMS4Block(m_keys, input, output);
    }

private:
    unsigned int m_keys[kSm4Rounds];
};

int ApplyToEach(const unsigned char *key, bool decrypts, const unsigned char *input,
                unsigned int length, unsigned char *output)
{
    if (!key || !input || !output || length % kBlock != 0)
        return 1;
    const RoundKeys keys(key, decrypts);
    for (unsigned int at = 0; at < length; at += kBlock)
        keys.Apply(input + at, output + at);
    return 0;
}

void MixIn(unsigned char *block, const unsigned char *other)
{
    for (unsigned int i = 0; i < kBlock; ++i)
        block[i] ^= other[i];
}

} // namespace

int SMS4EncryptECB(const unsigned char *pbKey, const unsigned char *pbInData,
                   unsigned int uInDataLen, unsigned char *pbOutData)
{
    return ApplyToEach(pbKey, false, pbInData, uInDataLen, pbOutData);
}

int SMS4DecryptECB(const unsigned char *pbKey, const unsigned char *pbInData,
                   unsigned int uInDataLen, unsigned char *pbOutData)
{
    return ApplyToEach(pbKey, true, pbInData, uInDataLen, pbOutData);
}

unsigned int tcm_sms4_encrypt(const unsigned char *IV, const unsigned char *input,
                              unsigned int inputLen, unsigned char *output,
                              const unsigned char *key)
{
    if (!IV || !input || !output || !key || inputLen % kBlock != 0)
        return 1;
    const RoundKeys keys(key, false);
    unsigned char chained[kBlock];
    memcpy(chained, IV, kBlock);
    for (unsigned int at = 0; at < inputLen; at += kBlock) {
        MixIn(chained, input + at);
        keys.Apply(chained, chained);
        memcpy(output + at, chained, kBlock);
    }
    return 0;
}

unsigned int tcm_sms4_decrypt(const unsigned char *IV, const unsigned char *input,
                              unsigned int inputLen, unsigned char *output,
                              const unsigned char *key)
{
    if (!IV || !input || !output || !key || inputLen % kBlock != 0)
        return 1;
    const RoundKeys keys(key, true);
    unsigned char previous[kBlock], current[kBlock];
    memcpy(previous, IV, kBlock);
    for (unsigned int at = 0; at < inputLen; at += kBlock) {
        memcpy(current, input + at, kBlock); // the output may take its place
        keys.Apply(current, output + at);
        MixIn(output + at, previous);
        memcpy(previous, current, kBlock);
    }
    return 0;
}
