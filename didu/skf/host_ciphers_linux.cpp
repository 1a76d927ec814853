/*
 * Provides the host's SM4, SM3 and SHA-256 through OpenSSL's EVP interface. Each Make creates an
 * object and hands it out only when its Prepare has succeeded, so the other methods can count on a
 * context with its algorithm set. A cipher needs Begin before the first Update of each message,
 * because Begin sets the vector and turns padding off.
 */
#include "didu/skf/host_ciphers.h"

#include <algorithm>
#include <openssl/evp.h>

namespace
{

struct Freer
{
    void operator()(EVP_CIPHER_CTX *context) const { EVP_CIPHER_CTX_free(context); }
    void operator()(EVP_MD_CTX *context) const { EVP_MD_CTX_free(context); }
};

// Each algorithm is fetched once in the life of a program.
const EVP_CIPHER *Fetched(Sm4Cipher::Mode mode)
{
    // Both modes are fetched at the first call, whichever is asked for. A failed fetch stays null
    // for the life of the program.
    static EVP_CIPHER *const ecb = EVP_CIPHER_fetch(nullptr, "SM4-ECB", nullptr);
    static EVP_CIPHER *const cbc = EVP_CIPHER_fetch(nullptr, "SM4-CBC", nullptr);
    return mode == Sm4Cipher::Mode::Ecb ? ecb : cbc;
}

const EVP_MD *Fetched(HostDigest::Algorithm algorithm)
{
    static EVP_MD *const sm3 = EVP_MD_fetch(nullptr, "SM3", nullptr);
    static EVP_MD *const sha256 = EVP_MD_fetch(nullptr, "SHA2-256", nullptr);
    return algorithm == HostDigest::Algorithm::Sm3 ? sm3 : sha256;
}

class OpenSslSm4 : public Sm4Cipher
{
public:
    bool Prepare(Mode mode, bool encrypts, const uint8_t *key)
    {
        m_usesVector = mode == Mode::Cbc;
        // The context is null when its allocation failed, so it is tested first. The vector waits
        // for Begin.
        return m_context && EVP_CipherInit_ex2(m_context.get(), Fetched(mode), key, nullptr,
                                               encrypts, nullptr) == 1;
    }

    bool Begin(const uint8_t *iv) override
    {
        // The nulls and -1 keep the cipher, key and direction from Prepare. With padding on,
        // OpenSSL would hold back the last block when decrypting, and no final step here would
        // release it.
        return EVP_CipherInit_ex2(m_context.get(), nullptr, nullptr, m_usesVector ? iv : nullptr,
                                  -1, nullptr) == 1 &&
               EVP_CIPHER_CTX_set_padding(m_context.get(), 0) == 1;
    }

    bool Update(const uint8_t *data, size_t length, uint8_t *output) override
    {
        constexpr size_t kMost = size_t{1} << 30; // lengths are signed there
        while (length > 0) {
            const size_t piece = std::min(length, kMost);
            int written = 0;
            if (EVP_CipherUpdate(m_context.get(), output, &written, data,
                                 static_cast<int>(piece)) != 1)
                return false;
            data += piece;
            length -= piece;
            // Output advances by its own count: 20 bytes at the start of a message give 16, and 4
            // wait for their block.
            output += written;
        }
        return true;
    }

private:
    const std::unique_ptr<EVP_CIPHER_CTX, Freer> m_context{EVP_CIPHER_CTX_new()};
    bool m_usesVector = false;
};

class OpenSslDigest : public HostDigest
{
public:
    bool Prepare(Algorithm algorithm)
    {
        return m_context && EVP_DigestInit_ex2(m_context.get(), Fetched(algorithm), nullptr) == 1;
    }
    bool Add(const void *data, size_t length) override
    {
        return EVP_DigestUpdate(m_context.get(), data, length) == 1;
    }
    bool Finish(uint8_t *digest) override
    {
        // The length is not asked for, since both algorithms give kDigestLength bytes.
        return EVP_DigestFinal_ex(m_context.get(), digest, nullptr) == 1;
    }

private:
    const std::unique_ptr<EVP_MD_CTX, Freer> m_context{EVP_MD_CTX_new()};
};

} // namespace

std::unique_ptr<Sm4Cipher> Sm4Cipher::Make(Mode mode, bool encrypts, const uint8_t *key)
{
    auto cipher = std::make_unique<OpenSslSm4>();
    // A conditional expression does not move a local by itself, hence std::move. After a failed
    // Prepare the object is destroyed on return.
    return cipher->Prepare(mode, encrypts, key) ? std::move(cipher) : nullptr;
}

std::unique_ptr<HostDigest> HostDigest::Make(Algorithm algorithm)
{
    auto digest = std::make_unique<OpenSslDigest>();
    return digest->Prepare(algorithm) ? std::move(digest) : nullptr;
}
