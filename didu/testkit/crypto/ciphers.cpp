/*
 * Runs OpenSSL's ciphers and digests by name over whole buffers in one go. Both cipher directions
 * share Run, which takes the algorithm from a cache that all threads use and answers sizes that
 * don't fit with a Refusal. A name that OpenSSL doesn't know throws std::runtime_error instead.
 */
#include "didu/testkit/crypto/ciphers.h"

#include <map>
#include <memory>
#include <mutex>
#include <openssl/evp.h>
#include <stdexcept>

namespace
{

struct Release
{
    void operator()(EVP_CIPHER_CTX *context) const { EVP_CIPHER_CTX_free(context); }
};

// Fetched once: looking an algorithm up takes longer than using it. Never given back: OpenSSL may
// be gone by then.
template <class Algorithm>
Algorithm *Fetched(const char *name,
                   Algorithm *(*fetch)(OSSL_LIB_CTX *, const char *, const char *))
{
    static std::mutex mutex;
    static auto &known = *new std::map<std::string, Algorithm *>;
    std::lock_guard lock(mutex);
    // Null at the first look and also after a failed fetch, which is therefore tried again. Each
    // algorithm type has a map of its own.
    Algorithm *&algorithm = known[name];
    if (!algorithm)
        algorithm = fetch(nullptr, name, nullptr);
    if (!algorithm)
        throw std::runtime_error(std::string("OpenSSL has no ") + name);
    return algorithm;
}

Bytes Run(const char *name, const Bytes &key, const Bytes &vector, const Bytes &data, int encrypt)
{
    const EVP_CIPHER *cipher = Fetched(name, EVP_CIPHER_fetch);
    // The key must match exactly, but a vector may be longer, as only its first bytes are read.
    // ECB needs none.
    if (key.size() != static_cast<size_t>(EVP_CIPHER_get_key_length(cipher)) ||
        vector.size() < static_cast<size_t>(EVP_CIPHER_get_iv_length(cipher)))
        throw Refusal{0x6A80};
    const std::unique_ptr<EVP_CIPHER_CTX, Release> context(EVP_CIPHER_CTX_new());
    Bytes out(data.size() + 32);
    int length = 0;
    // Padding goes off before the update, or decryption would hold back its last block. An
    // incomplete block shows in the length alone: 20 bytes through AES-CBC give 16 and are
    // refused.
    if (!EVP_CipherInit_ex2(context.get(), cipher, key.data(), vector.data(), encrypt, nullptr) ||
        !EVP_CIPHER_CTX_set_padding(context.get(), 0) ||
        !EVP_CipherUpdate(context.get(), out.data(), &length, data.data(),
                          static_cast<int>(data.size())) ||
        static_cast<size_t>(length) != data.size())
        throw Refusal{0x6A80};
    out.resize(data.size());
    return out;
}

} // namespace

namespace ciphers
{

Bytes Encrypt(const char *cipher, const Bytes &key, const Bytes &vector, const Bytes &data)
{
    return Run(cipher, key, vector, data, 1);
}

Bytes Decrypt(const char *cipher, const Bytes &key, const Bytes &vector, const Bytes &data)
{
    return Run(cipher, key, vector, data, 0);
}

Bytes Digest(const char *name, const Bytes &data)
{
    const EVP_MD *digest = Fetched(name, EVP_MD_fetch);
    Bytes out(static_cast<size_t>(EVP_MD_get_size(digest)));
    EVP_Digest(data.data(), data.size(), out.data(), nullptr, digest, nullptr);
    return out;
}

} // namespace ciphers
