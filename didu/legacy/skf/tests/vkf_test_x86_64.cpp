#include "didu/legacy/skf/tests/container_test.h"
#include "didu/testkit/crypto/ciphers.h"

namespace
{

class VkfTest : public ContainerTest
{
protected:
    HANDLE Key(ULONG algorithm, const Bytes &bytes)
    {
        HANDLE made = nullptr;
        EXPECT_EQ(SKF_SetSymmKey(device, bytes.data(), algorithm, &made), SAR_OK);
        return made;
    }
    const Bytes bytes = FromHex("0123456789ABCDEFFEDCBA9876543210");
};

TEST_F(VkfTest, KeysGoIntoDigestsAsTexts)
{
    const std::string raw(bytes.begin(), bytes.end());
    const std::string formats[] = {raw,
                                   "ASNFZ4mrze/+3LqYdlQyEA==", "0123456789abcdeffedcba9876543210",
                                   "0123456789ABCDEFFEDCBA9876543210"};
    for (const ULONG algorithm : {ULONG(SGD_SM4_CBC), ULONG(SGD_SM1_CBC)}) {
        const HANDLE with = Key(algorithm, bytes);
        for (ULONG format = 0; format < 4; ++format) {
            HANDLE hash = nullptr;
            ASSERT_EQ(SKF_DigestInit(device, SGD_SM3, nullptr, nullptr, 0, &hash), SAR_OK);
            ASSERT_EQ(VKF_DigestUpdateWithKey(hash, with, format), SAR_OK);
            Bytes value(32);
            ULONG length = 32;
            ASSERT_EQ(SKF_DigestFinal(hash, value.data(), &length), SAR_OK);
            const std::string &text = formats[format];
            EXPECT_EQ(value, ciphers::Digest("SM3", {text.begin(), text.end()})) << format;
            EXPECT_EQ(VKF_DigestUpdateWithKey(hash, with, 4), SAR_INVALIDPARAMERR);
            SKF_CloseHandle(hash);
        }
        SKF_CloseHandle(with);
    }
}

TEST_F(VkfTest, KeysWrapKeys)
{
    const HANDLE wrapping = Key(SGD_SM4_ECB, bytes);
    const Bytes inner(16, 0x42);
    Bytes padded = inner;
    padded.insert(padded.end(), 16, 16);
    for (const Bytes &text : {inner, padded}) {
        const Bytes wrapped = ciphers::Encrypt("SM4-ECB", bytes, {}, text);
        HANDLE made = nullptr;
        ASSERT_EQ(VKF_ImportKeyWithSessionKey(device, SGD_SM4_ECB, wrapping, wrapped.data(),
                                              ULONG(wrapped.size()), &made),
                  SAR_OK);
        Bytes block(16);
        ULONG length = 16;
        ASSERT_EQ(SKF_EncryptInit(made, {}), SAR_OK);
        ASSERT_EQ(SKF_Encrypt(made, Bytes(16).data(), 16, block.data(), &length), SAR_OK);
        EXPECT_EQ(block, ciphers::Encrypt("SM4-ECB", inner, {}, Bytes(16)));
        EXPECT_EQ(
            VKF_ImportKeyWithSessionKey(device, SGD_SM4_ECB, wrapping, wrapped.data(), 24, &made),
            SAR_INVALIDPARAMERR);
    }

    const ECCPUBLICKEYBLOB reader = NewSm2Pair(container, false);
    Bytes record(sizeof(ECCCIPHERBLOB) + 16);
    auto *cipher = reinterpret_cast<ECCCIPHERBLOB *>(record.data());
    ASSERT_EQ(VKF_ECCExportSessionKeyByHandle(wrapping, &reader, cipher), SAR_OK);
    EXPECT_EQ(Fetch([&](BYTE *buffer, ULONG *length) {
                  return SKF_ECCDecrypt(container, 0, cipher, buffer, length);
              }),
              bytes);
}

TEST_F(VkfTest, CertificatesServeAsPublicKeys)
{
    const ECCPUBLICKEYBLOB signer = NewSm2Pair(container, false);
    File("key", SubjectPublicKeyInfo(signer));
    ASSERT_TRUE(Openssl("pkey -pubin -inform DER -in key -out key.pem"));
    ASSERT_TRUE(Openssl("req -x509 -newkey rsa:2048 -nodes -keyout ca.key -subj /CN=CA -outform "
                        "DER -out rsa"));
    ASSERT_TRUE(Openssl("x509 -inform DER -in rsa -out ca.pem"));
    ASSERT_TRUE(Openssl("x509 -new -subj /CN=Signer -force_pubkey key.pem -CA ca.pem -CAkey ca.key "
                        "-set_serial 5 -outform DER -out sm2"));
    const auto read = [&](const char *name) {
        std::ifstream file(folder / name, std::ios::binary);
        return Bytes{std::istreambuf_iterator<char>(file), {}};
    };
    const Bytes sm2 = read("sm2"), rsa = read("rsa");
    const std::string text = "text";
    Bytes record(sizeof(ECCCIPHERBLOB) + 4);
    auto *cipher = reinterpret_cast<ECCCIPHERBLOB *>(record.data());
    ASSERT_EQ(VKF_ECCEncrypt(device, sm2.data(), ULONG(sm2.size()), Data(text), 4, cipher), SAR_OK);
    EXPECT_EQ(Fetch([&](BYTE *buffer, ULONG *length) {
                  return SKF_ECCDecrypt(container, 0, cipher, buffer, length);
              }),
              (Bytes{'t', 'e', 'x', 't'}));
    EXPECT_EQ(VKF_ECCEncrypt(device, rsa.data(), ULONG(rsa.size()), Data(text), 4, cipher),
              SAR_KEYINFOTYPEERR);

    ECCSIGNATUREBLOB signature{};
    const Bytes digest = Digest(text, signer);
    ASSERT_EQ(SKF_ECCSignDataExZN(container, 0, digest.data(), 32, &signature), SAR_OK);
    const auto verify = [&](const std::string &message) {
        return VKF_ECCVerify(device, sm2.data(), ULONG(sm2.size()), Data(message),
                             ULONG(message.size()), &signature);
    };
    EXPECT_EQ(verify(text), SAR_OK);
    EXPECT_EQ(verify("Text"), SAR_FAIL);
}

} // namespace
