/*
 * Fetches algorithms from OpenSSL and feeds its ciphers data of any length.
 */
#include "didu/skf/evp.h"

#include <algorithm>

namespace evp
{

const EVP_CIPHER *Sm4Ecb()
{
    // Initialised once, even with several threads. A failed fetch is kept as null and not tried
    // again.
    static EVP_CIPHER *const cipher = EVP_CIPHER_fetch(nullptr, "SM4-ECB", nullptr);
    return cipher;
}

const EVP_CIPHER *Sm4Cbc()
{
    static EVP_CIPHER *const cipher = EVP_CIPHER_fetch(nullptr, "SM4-CBC", nullptr);
    return cipher;
}

const EVP_MD *Sm3()
{
    static EVP_MD *const digest = EVP_MD_fetch(nullptr, "SM3", nullptr);
    return digest;
}

const EVP_MD *Sha256()
{
    static EVP_MD *const digest = EVP_MD_fetch(nullptr, "SHA2-256", nullptr);
    return digest;
}

bool Update(EVP_CIPHER_CTX *context, const uint8_t *data, size_t length, uint8_t *output)
{
    constexpr size_t kMost = size_t{1} << 30; // lengths are signed there
    while (length > 0) {
        // 2.5 GiB go in as 1, 1 and 0.5 GiB.
        const size_t piece = std::min(length, kMost);
        int written = 0;
        if (EVP_CipherUpdate(context, output, &written, data, static_cast<int>(piece)) != 1)
            return false;
        data += piece;
        length -= piece;
        // Can differ from the piece, since the context holds back incomplete blocks.
        output += written;
    }
    return true;
}

} // namespace evp
