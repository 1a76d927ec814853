#include "didu/legacy/ciphers/ciphers.h"
#include "didu/shared/secret_memory.h"

#include <algorithm>
#include <cstring>

namespace
{

constexpr unsigned int kBlock = 64, kDigest = 32;

// One digest over several pieces; its traces are wiped.
class Sm3
{
public:
    Sm3() { tcm_sch_starts(&m_context); }
    ~Sm3() { WipeMemory(&m_context, sizeof m_context); }
    Sm3 &Add(const unsigned char *data, unsigned int length)
    {
        tcm_sch_update(&m_context, data, length);
        return *this;
    }
    void Finish(unsigned char *digest) { tcm_sch_finish(&m_context, digest); }

private:
    sch_context m_context;
};

} // namespace

int tcm_sch_hash(unsigned int datalen_in, const unsigned char *pdata_in, unsigned char *digest)
{
    if ((datalen_in != 0 && !pdata_in) || !digest)
        return 1;
    Sm3().Add(pdata_in, datalen_in).Finish(digest);
    return 0;
}

int tcm_hmac(const unsigned char *text, unsigned int text_len, const unsigned char *key,
             unsigned int key_len, unsigned char *digest)
{
    if (!key || !digest)
        return 1;
    unsigned char inner[kBlock] = {}, outer[kBlock];
    const WipeAtEnd wipeInner(inner, sizeof inner), wipeOuter(outer, sizeof outer);
    if (key_len > kBlock)
        tcm_sch_hash(key_len, key, inner);
    else
        memcpy(inner, key, key_len);
    for (unsigned int i = 0; i < kBlock; ++i) {
        outer[i] = inner[i] ^ 0x5C;
        inner[i] ^= 0x36;
    }
    Sm3().Add(inner, kBlock).Add(text, text_len).Finish(digest);
    Sm3().Add(outer, kBlock).Add(digest, kDigest).Finish(digest);
    return 0;
}

int tcm_kdf(unsigned char *key, int klen, const unsigned char *z, int zlen)
{
    if (!key || klen < 0)
        return 1;
    unsigned char block[kDigest];
    const WipeAtEnd wipe(block, sizeof block);
    uint32_t count = 0;
    for (int done = 0; done < klen; done += static_cast<int>(kDigest)) {
        ++count;
        const unsigned char counter[4] = {
            static_cast<unsigned char>(count >> 24), static_cast<unsigned char>(count >> 16),
            static_cast<unsigned char>(count >> 8), static_cast<unsigned char>(count)};
        Sm3().Add(z, static_cast<unsigned int>(std::max(zlen, 0))).Add(counter, 4).Finish(block);
        memcpy(key + done, block, static_cast<size_t>(std::min<int>(kDigest, klen - done)));
        if (klen - done <= static_cast<int>(kDigest))
            break; // else the sum could grow beyond an int
    }
    return 0;
}
