#include "didu/skf/software_ciphers.h"

#include "didu/shared/secret_memory.h"
#include "didu/shared/sm3.h"
#include "didu/shared/sm4.h"

#include <algorithm>
#include <cstring>
#include <iterator>

namespace
{

class SoftwareSm4 : public Sm4Cipher
{
public:
    SoftwareSm4(Mode mode, bool encrypts, const uint8_t *key)
        : m_chains(mode == Mode::Cbc), m_encrypts(encrypts)
    {
        SMS4KeyExpansion(key, m_roundKeys);
        if (!encrypts)
            std::reverse(std::begin(m_roundKeys), std::end(m_roundKeys));
    }
    ~SoftwareSm4() override
    {
        WipeMemory(m_roundKeys, sizeof m_roundKeys);
        WipeMemory(m_waiting, sizeof m_waiting);
    }

    bool Begin(const uint8_t *iv) override
    {
        m_waitingLength = 0;
        if (m_chains)
            memcpy(m_chain, iv, sizeof m_chain);
        return true;
    }

    bool Update(const uint8_t *data, size_t length, uint8_t *output) override
    {
        while (m_waitingLength + length >= kSm4Block) {
            const size_t missing = kSm4Block - m_waitingLength;
            memcpy(m_waiting + m_waitingLength, data, missing);
            m_waitingLength = 0;
            Process(m_waiting, output);
            data += missing;
            length -= missing;
            output += kSm4Block;
        }
        if (length > 0)
            memcpy(m_waiting + m_waitingLength, data, length);
        m_waitingLength += length;
        return true;
    }

private:
    void AddChain(uint8_t *block) const
    {
        for (size_t i = 0; i < kSm4Block; ++i)
            block[i] ^= m_chain[i];
    }

    void Process(uint8_t *block, uint8_t *output)
    {
        if (m_chains && m_encrypts)
            AddChain(block);
        SMS4Block(m_roundKeys, block, output);
        if (m_chains && !m_encrypts)
            AddChain(output);
        if (m_chains)
            memcpy(m_chain, m_encrypts ? output : block, kSm4Block);
    }

    const bool m_chains;
    const bool m_encrypts;
    unsigned int m_roundKeys[kSm4Rounds];
    uint8_t m_chain[kSm4Block] = {};
    uint8_t m_waiting[kSm4Block] = {}; // for the rest of their block
    size_t m_waitingLength = 0;
};

class SoftwareSm3 : public HostDigest
{
public:
    SoftwareSm3() { tcm_sch_starts(&m_context); }
    ~SoftwareSm3() override { WipeMemory(&m_context, sizeof m_context); }

    bool Add(const void *data, size_t length) override
    {
        constexpr size_t kMost = size_t{1} << 30;
        for (const auto *at = static_cast<const uint8_t *>(data); length > 0;) {
            const size_t piece = std::min(length, kMost);
            tcm_sch_update(&m_context, at, static_cast<unsigned int>(piece));
            at += piece;
            length -= piece;
        }
        return true;
    }
    bool Finish(uint8_t *digest) override
    {
        tcm_sch_finish(&m_context, digest);
        return true;
    }

private:
    sch_context m_context;
};

} // namespace

std::unique_ptr<Sm4Cipher> MakeSoftwareSm4(Sm4Cipher::Mode mode, bool encrypts, const uint8_t *key)
{
    return std::make_unique<SoftwareSm4>(mode, encrypts, key);
}

std::unique_ptr<HostDigest> MakeSoftwareSm3()
{
    return std::make_unique<SoftwareSm3>();
}
