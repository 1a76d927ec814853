/*
 * Takes SHA-256 from the Windows CNG library, and SM4 and SM3 from the software implementation. A
 * WindowsSha256 leaves Make only after Prepare has opened both of its handles.
 */
#include "didu/skf/software_ciphers.h"

#include <windows.h>

#include <bcrypt.h>

namespace
{

class WindowsSha256 : public HostDigest
{
public:
    ~WindowsSha256() override
    {
        // The hash goes before the provider it was created from. Either handle is null if Prepare
        // stopped before it.
        if (m_hash)
            BCryptDestroyHash(m_hash);
        if (m_algorithm)
            BCryptCloseAlgorithmProvider(m_algorithm, 0);
    }

    bool Prepare()
    {
        // The provider must be open before a hash can be created from it. With no buffer given,
        // CNG allocates the hash object itself.
        return BCRYPT_SUCCESS(BCryptOpenAlgorithmProvider(&m_algorithm, BCRYPT_SHA256_ALGORITHM,
                                                          nullptr, 0)) &&
               BCRYPT_SUCCESS(BCryptCreateHash(m_algorithm, &m_hash, nullptr, 0, nullptr, 0, 0));
    }
    bool Add(const void *data, size_t length) override
    {
        // The parameter is not const, but the data is only read.
        return BCRYPT_SUCCESS(BCryptHashData(m_hash, static_cast<PUCHAR>(const_cast<void *>(data)),
                                             static_cast<ULONG>(length), 0));
    }
    bool Finish(uint8_t *digest) override
    {
        return BCRYPT_SUCCESS(BCryptFinishHash(m_hash, digest, kDigestLength, 0));
    }

private:
    BCRYPT_ALG_HANDLE m_algorithm = nullptr;
    BCRYPT_HASH_HANDLE m_hash = nullptr;
};

} // namespace

std::unique_ptr<Sm4Cipher> Sm4Cipher::Make(Mode mode, bool encrypts, const uint8_t *key)
{
    return MakeSoftwareSm4(mode, encrypts, key);
}

std::unique_ptr<HostDigest> HostDigest::Make(Algorithm algorithm)
{
    if (algorithm == Algorithm::Sm3)
        return MakeSoftwareSm3();
    auto digest = std::make_unique<WindowsSha256>();
    return digest->Prepare() ? std::move(digest) : nullptr;
}
