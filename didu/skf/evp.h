#pragma once

#include <memory>
#include <openssl/evp.h>

// The host's ciphers and digests. Each algorithm is fetched once in the life of a program.
namespace evp
{

struct Freer
{
    void operator()(EVP_CIPHER_CTX *context) const { EVP_CIPHER_CTX_free(context); }
    void operator()(EVP_MD_CTX *context) const { EVP_MD_CTX_free(context); }
};
using CipherContext = std::unique_ptr<EVP_CIPHER_CTX, Freer>;
using DigestContext = std::unique_ptr<EVP_MD_CTX, Freer>;

// Null when the library has no such algorithm.
const EVP_CIPHER *Sm4Ecb();
const EVP_CIPHER *Sm4Cbc();
const EVP_MD *Sm3();
const EVP_MD *Sha256();

// EVP_CipherUpdate for any length; false when it fails.
bool Update(EVP_CIPHER_CTX *context, const uint8_t *data, size_t length, uint8_t *output);

} // namespace evp
