#include "didu/legacy/ciphers/aes128.h"
#include "didu/legacy/ciphers/ciphers.h"

#include <gtest/gtest.h>
#include <memory>
#include <openssl/core_names.h>
#include <openssl/evp.h>
#include <openssl/params.h>
#include <string>
#include <vector>

using Bytes = std::vector<unsigned char>;

namespace
{

// The system's library has the last word.
Bytes Digest(const char *name, const Bytes &data)
{
    Bytes digest(EVP_MAX_MD_SIZE);
    size_t length = 0;
    EXPECT_EQ(
        EVP_Q_digest(nullptr, name, nullptr, data.data(), data.size(), digest.data(), &length), 1);
    digest.resize(length);
    return digest;
}

Bytes Cipher(const char *name, const Bytes &key, const Bytes &start, const Bytes &data)
{
    const std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)> context(
        EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free);
    const std::unique_ptr<EVP_CIPHER, decltype(&EVP_CIPHER_free)> cipher(
        EVP_CIPHER_fetch(nullptr, name, nullptr), EVP_CIPHER_free);
    Bytes output(data.size() + 16);
    int length = 0;
    EXPECT_EQ(EVP_EncryptInit_ex2(context.get(), cipher.get(), key.data(),
                                  start.empty() ? nullptr : start.data(), nullptr),
              1);
    EVP_CIPHER_CTX_set_padding(context.get(), 0);
    EXPECT_EQ(EVP_EncryptUpdate(context.get(), output.data(), &length, data.data(),
                                static_cast<int>(data.size())),
              1);
    output.resize(static_cast<size_t>(length));
    return output;
}

Bytes Mac(const Bytes &key, const Bytes &data)
{
    char sm3[] = "SM3";
    const OSSL_PARAM parameters[] = {
        OSSL_PARAM_construct_utf8_string(OSSL_MAC_PARAM_DIGEST, sm3, 0),
        OSSL_PARAM_construct_end()};
    Bytes mac(EVP_MAX_MD_SIZE);
    size_t length = 0;
    EXPECT_NE(EVP_Q_mac(nullptr, "HMAC", nullptr, nullptr, parameters, key.data(), key.size(),
                        data.data(), data.size(), mac.data(), mac.size(), &length),
              nullptr);
    mac.resize(length);
    return mac;
}

Bytes Pattern(size_t length, int seed)
{
    Bytes data(length);
    for (size_t i = 0; i < length; ++i)
        data[i] = static_cast<unsigned char>(i * 167 + static_cast<size_t>(seed));
    return data;
}

} // namespace

TEST(Ciphers, DigestsAgreeWithOpenSslAroundBlockBoundaries)
{
    for (const size_t length : {0, 1, 3, 55, 56, 57, 63, 64, 65, 119, 120, 128, 1000}) {
        const Bytes data = Pattern(length, 7);
        Bytes sha1(20), sm3(32);
        SHA1(data.data(), static_cast<int>(length), sha1.data());
        EXPECT_EQ(tcm_sch_hash(static_cast<unsigned>(length), data.data(), sm3.data()), 0);
        EXPECT_EQ(sha1, Digest("SHA1", data)) << length;
        EXPECT_EQ(sm3, Digest("SM3", data)) << length;
    }
    Bytes empty(32);
    EXPECT_EQ(tcm_sch_hash(0, nullptr, empty.data()), 0);
    EXPECT_EQ(empty, Digest("SM3", {}));
    EXPECT_EQ(tcm_sch_hash(1, nullptr, empty.data()), 1);
}

TEST(Ciphers, InputAfterTheResultCorruptsIt)
{
    SHA1Context context;
    SHA1Reset(&context);
    const Bytes text = {'a', 'b', 'c'};
    SHA1Input(&context, text.data(), 3);
    EXPECT_EQ(SHA1Result(&context), 1);
    EXPECT_EQ(SHA1Result(&context), 1); // pads once
    EXPECT_EQ(context.Message_Digest[0], 0xA9993E36u);
    SHA1Input(&context, text.data(), 3);
    EXPECT_EQ(SHA1Result(&context), 0);
}

TEST(Ciphers, MacAndKeyDerivation)
{
    for (const size_t length : {1, 32, 64, 65, 200}) {
        const Bytes key = Pattern(length, 1), text = Pattern(77, 2);
        Bytes mac(32);
        EXPECT_EQ(tcm_hmac(text.data(), 77, key.data(), static_cast<unsigned>(length), mac.data()),
                  0);
        EXPECT_EQ(mac, Mac(key, text)) << length;
    }
    const Bytes z = Pattern(40, 3);
    Bytes first = z, second = z, key(35, 0xEE);
    first.insert(first.end(), {0, 0, 0, 1});
    second.insert(second.end(), {0, 0, 0, 2});
    Bytes expected = Digest("SM3", first);
    expected.push_back(Digest("SM3", second)[0]);
    expected.insert(expected.end(), {0xEE, 0xEE}); // nothing behind the 33 bytes
    EXPECT_EQ(tcm_kdf(key.data(), 33, z.data(), 40), 0);
    EXPECT_EQ(key, expected);
    EXPECT_EQ(tcm_kdf(key.data(), -1, z.data(), 40), 1);
}

TEST(Ciphers, BlockCiphersAgreeWithOpenSsl)
{
    const Bytes key = Pattern(16, 4), start = Pattern(16, 5), data = Pattern(160, 6);
    Bytes output(160), again(160);
    EXPECT_EQ(SMS4EncryptECB(key.data(), data.data(), 160, output.data()), 0);
    EXPECT_EQ(output, Cipher("SM4-ECB", key, {}, data));
    EXPECT_EQ(SMS4DecryptECB(key.data(), output.data(), 160, again.data()), 0);
    EXPECT_EQ(again, data);
    EXPECT_EQ(SMS4EncryptECB(key.data(), data.data(), 17, output.data()), 1);

    EXPECT_EQ(tcm_sms4_encrypt(start.data(), data.data(), 160, output.data(), key.data()), 0u);
    EXPECT_EQ(output, Cipher("SM4-CBC", key, start, data));
    EXPECT_EQ(tcm_sms4_decrypt(start.data(), output.data(), 160, output.data(), key.data()), 0u);
    EXPECT_EQ(output, data); // in place
    EXPECT_EQ(start, Pattern(16, 5));

    Bytes block(16);
    Aes128(key.data()).Encrypt(data.data(), block.data());
    EXPECT_EQ(block, Cipher("AES-128-ECB", key, {}, Bytes(data.begin(), data.begin() + 16)));
}
