#include "didu/legacy/skf/tests/container_test.h"

#include <openssl/hmac.h>

TEST_F(ContainerTest, HMacsWithKeysOfAnyLength)
{
    const std::pair<ULONG, const EVP_MD *> algorithms[] = {
        {SGD_SM3, EVP_sm3()}, {SGD_SHA1, EVP_sha1()}, {SGD_SHA256, EVP_sha256()}};
    for (const auto &[algorithm, type] : algorithms)
        for (const size_t keyLength : {1u, 64u, 100u}) {
            const std::string secret = Content(keyLength), text = Content(200);
            uint8_t expected[64];
            unsigned size = 0;
            HMAC(type, secret.data(), int(keyLength), Data(text), text.size(), expected, &size);
            HANDLE hmac = nullptr;
            ASSERT_EQ(SKF_HMacInit(device, algorithm, Data(secret), ULONG(keyLength), &hmac),
                      SAR_OK);
            EXPECT_EQ(SKF_HMacUpdate(hmac, Data(text), 77), SAR_OK);
            EXPECT_EQ(Fetch([&](BYTE *buffer, ULONG *length) {
                          return SKF_HMac(hmac, Data(text) + 77, 123, buffer, length);
                      }),
                      Bytes(expected, expected + size));
            EXPECT_EQ(SKF_DigestUpdate(hmac, Data(text), 1), SAR_INVALIDPARAMERR);
            EXPECT_EQ(SKF_CloseHandle(hmac), SAR_OK);
        }
}
