#include "didu/legacy/skf/crypto/digests.h"

namespace
{

constexpr size_t kHMacBlock = 64; // of all three

// Looked up once: OpenSSL would do it for each digest, and crash when the program is ending.
const EVP_MD *TypeOf(ULONG algorithm)
{
    static const EVP_MD *const sm3 = EVP_MD_fetch(nullptr, "SM3", nullptr),
                               *const sha1 = EVP_MD_fetch(nullptr, "SHA1", nullptr),
                               *const sha256 = EVP_MD_fetch(nullptr, "SHA2-256", nullptr);
    switch (algorithm) {
    case SGD_SM3:
        return sm3;
    case SGD_SHA1:
        return sha1;
    case SGD_SHA256:
        return sha256;
    }
    Fail(SAR_INVALIDPARAMERR);
}

} // namespace

Digest::Digest(ULONG algorithm)
    : m_algorithm(algorithm), m_type(TypeOf(algorithm)), m_context(Made(EVP_MD_CTX_new()))
{
    Restart();
}

Digest Digest::HMac(ULONG algorithm, const ByteView &key)
{
    Digest digest(algorithm);
    digest.m_hmacKey = key.size > kHMacBlock ? DigestOf(algorithm, key) : key.Copy();
    digest.m_hmacKey.resize(kHMacBlock);
    digest.Restart();
    return digest;
}

SecretBytes Digest::PaddedKey(uint8_t pattern) const
{
    SecretBytes key = m_hmacKey;
    for (uint8_t &byte : key)
        byte ^= pattern;
    return key;
}

void Digest::Restart()
{
    Require(EVP_DigestInit_ex(m_context.get(), m_type, nullptr) > 0, SAR_FAIL);
    m_isOver = false;
    if (IsHMac())
        Update(PaddedKey(0x36));
}

void Digest::Update(const ByteView &data)
{
    Require(!m_isOver, SAR_NOTINITIALIZEERR);
    Require(EVP_DigestUpdate(m_context.get(), data.data, data.size) > 0, SAR_FAIL);
}

SecretBytes Digest::Final()
{
    Require(!m_isOver, SAR_NOTINITIALIZEERR);
    m_isOver = true;
    SecretBytes value(Length());
    Require(EVP_DigestFinal_ex(m_context.get(), value.data(), nullptr) > 0, SAR_FAIL);
    if (!IsHMac())
        return value;
    SecretBytes outer = PaddedKey(0x5C);
    Append(outer, value);
    return DigestOf(m_algorithm, outer);
}

SecretBytes DigestOf(ULONG algorithm, const ByteView &data)
{
    Digest digest(algorithm);
    digest.Update(data);
    return digest.Final();
}

HandleTable<HASH_ALG_INFO> &Digests()
{
    static auto &digests = *new HandleTable<HASH_ALG_INFO>;
    return digests;
}
