#include "didu/skf/tests/key_test.h"

#include <algorithm>
#include <cstring>
#include <openssl/core_names.h>
#include <openssl/ec.h>
#include <openssl/evp.h>
#include <openssl/param_build.h>
#include <openssl/rand.h>
#include <vector>

// What the library computes, and what the key does, against OpenSSL and published examples.

namespace
{

using Bytes = std::vector<BYTE>;

Bytes FromHex(const std::string &hex)
{
    Bytes bytes;
    for (size_t i = 0; i < hex.size(); i += 2)
        bytes.push_back(static_cast<BYTE>(std::stoi(hex.substr(i, 2), nullptr, 16)));
    return bytes;
}

Bytes RandomBytes(size_t length)
{
    Bytes bytes(length);
    RAND_bytes(bytes.data(), static_cast<int>(length));
    return bytes;
}

Bytes EncryptByOpenSsl(const char *cipher, const Bytes &key, const Bytes &iv, const Bytes &data,
                       bool pads)
{
    EVP_CIPHER_CTX *context = EVP_CIPHER_CTX_new();
    Bytes result(data.size() + 16);
    int length = 0, last = 0;
    EVP_EncryptInit_ex2(context, EVP_get_cipherbyname(cipher), key.data(), iv.data(), nullptr);
    EVP_CIPHER_CTX_set_padding(context, pads);
    EVP_EncryptUpdate(context, result.data(), &length, data.data(), static_cast<int>(data.size()));
    EVP_EncryptFinal_ex(context, result.data() + length, &last);
    EVP_CIPHER_CTX_free(context);
    result.resize(static_cast<size_t>(length + last));
    return result;
}

ECCPUBLICKEYBLOB PublicKey(const std::string &x, const std::string &y)
{
    ECCPUBLICKEYBLOB key{256, {}, {}};
    std::copy_n(FromHex(x).data(), 32, key.XCoordinate + 32);
    std::copy_n(FromHex(y).data(), 32, key.YCoordinate + 32);
    return key;
}

// An SM2 key of OpenSSL's; the private part may be missing.
class OpenSslKey
{
public:
    explicit OpenSslKey(const ECCPUBLICKEYBLOB &key)
    {
        Bytes point{4};
        point.insert(point.end(), key.XCoordinate + 32, key.XCoordinate + 64);
        point.insert(point.end(), key.YCoordinate + 32, key.YCoordinate + 64);
        char group[] = "SM2";
        OSSL_PARAM parameters[] = {
            OSSL_PARAM_construct_utf8_string(OSSL_PKEY_PARAM_GROUP_NAME, group, 0),
            OSSL_PARAM_construct_octet_string(OSSL_PKEY_PARAM_PUB_KEY, point.data(), point.size()),
            OSSL_PARAM_construct_end()};
        EVP_PKEY_CTX *context = EVP_PKEY_CTX_new_from_name(nullptr, "SM2", nullptr);
        EVP_PKEY_fromdata_init(context);
        EVP_PKEY_fromdata(context, &m_key, EVP_PKEY_PUBLIC_KEY, parameters);
        EVP_PKEY_CTX_free(context);
    }
    OpenSslKey() : m_key(EVP_PKEY_Q_keygen(nullptr, nullptr, "SM2")) {}
    ~OpenSslKey() { EVP_PKEY_free(m_key); }
    OpenSslKey(const OpenSslKey &) = delete;
    OpenSslKey &operator=(const OpenSslKey &) = delete;

    ECCPUBLICKEYBLOB Blob() const
    {
        BYTE point[65];
        size_t length = 0;
        EVP_PKEY_get_octet_string_param(m_key, OSSL_PKEY_PARAM_ENCODED_PUBLIC_KEY, point,
                                        sizeof point, &length);
        ECCPUBLICKEYBLOB key{256, {}, {}};
        std::copy_n(point + 1, 32, key.XCoordinate + 32);
        std::copy_n(point + 33, 32, key.YCoordinate + 32);
        return key;
    }

    bool Verifies(const std::string &id, const Bytes &message, const ECCSIGNATUREBLOB &blob) const
    {
        ECDSA_SIG *signature = ECDSA_SIG_new();
        ECDSA_SIG_set0(signature, BN_bin2bn(blob.r, sizeof blob.r, nullptr),
                       BN_bin2bn(blob.s, sizeof blob.s, nullptr));
        BYTE *der = nullptr;
        const int length = i2d_ECDSA_SIG(signature, &der);
        const Signer signer(m_key, id);
        const bool result =
            EVP_DigestVerifyInit(signer.digest, nullptr, EVP_sm3(), nullptr, m_key) == 1 &&
            EVP_DigestVerify(signer.digest, der, static_cast<size_t>(length), message.data(),
                             message.size()) == 1;
        OPENSSL_free(der);
        ECDSA_SIG_free(signature);
        return result;
    }

    ECCSIGNATUREBLOB Sign(const std::string &id, const Bytes &message) const
    {
        const Signer signer(m_key, id);
        BYTE der[128];
        size_t length = sizeof der;
        EVP_DigestSignInit(signer.digest, nullptr, EVP_sm3(), nullptr, m_key);
        EVP_DigestSign(signer.digest, der, &length, message.data(), message.size());
        const BYTE *at = der;
        ECDSA_SIG *signature = d2i_ECDSA_SIG(nullptr, &at, static_cast<long>(length));
        ECCSIGNATUREBLOB blob;
        BN_bn2binpad(ECDSA_SIG_get0_r(signature), blob.r, sizeof blob.r);
        BN_bn2binpad(ECDSA_SIG_get0_s(signature), blob.s, sizeof blob.s);
        ECDSA_SIG_free(signature);
        return blob;
    }

private:
    struct Signer
    {
        Signer(EVP_PKEY *key, const std::string &id)
            : digest(EVP_MD_CTX_new()), context(EVP_PKEY_CTX_new(key, nullptr))
        {
            EVP_PKEY_CTX_set1_id(context, id.data(), id.size());
            EVP_MD_CTX_set_pkey_ctx(digest, context);
        }
        ~Signer()
        {
            EVP_MD_CTX_free(digest);
            EVP_PKEY_CTX_free(context);
        }
        EVP_MD_CTX *const digest;
        EVP_PKEY_CTX *const context;
    };

    EVP_PKEY *m_key = nullptr;
};

class Crypto : public KeyTest
{
protected:
    HANDLE SessionKey(const Bytes &key, ULONG algorithm, ULONG padding, const Bytes &iv)
    {
        HANDLE handle = nullptr;
        EXPECT_EQ(SKF_SetSymmKey(device, key.data(), algorithm, &handle), 0u);
        BLOCKCIPHERPARAM parameters{{}, static_cast<ULONG>(iv.size()), padding, 0};
        std::copy(iv.begin(), iv.end(), parameters.IV);
        EXPECT_EQ(SKF_EncryptInit(handle, parameters), 0u);
        return handle;
    }

    // In pieces of 1 to 100 bytes.
    template <typename Use>
    static void InPieces(const Bytes &data, Use use)
    {
        for (size_t at = 0, piece = 1; at < data.size(); at += piece, piece = piece % 100 + 1)
            use(data.data() + at, static_cast<ULONG>(std::min(piece, data.size() - at)));
    }

    Bytes Digest(ULONG algorithm, const ECCPUBLICKEYBLOB *key, const std::string &id,
                 const Bytes &data)
    {
        HANDLE hash = nullptr;
        const auto *idBytes = reinterpret_cast<const BYTE *>(id.data());
        EXPECT_EQ(
            SKF_DigestInit(device, algorithm, key, idBytes, static_cast<ULONG>(id.size()), &hash),
            0u);
        InPieces(data, [&](const BYTE *piece, ULONG length) {
            EXPECT_EQ(SKF_DigestUpdate(hash, piece, length), 0u);
        });
        Bytes digest(32);
        ULONG length = 16;
        EXPECT_EQ(SKF_DigestFinal(hash, digest.data(), &length), ULONG{SAR_BUFFER_TOO_SMALL});
        EXPECT_EQ(SKF_DigestFinal(hash, digest.data(), &length), 0u);
        EXPECT_EQ(SKF_DigestFinal(hash, digest.data(), &length), ULONG{SAR_HASHOBJERR});
        EXPECT_EQ(SKF_CloseHandle(hash), 0u);
        return digest;
    }

    DEVHANDLE device = nullptr;

    void SetUp() override
    {
        KeyTest::SetUp();
        device = Connect();
    }
};

const std::string kId = "1234567812345678";

} // namespace

TEST_F(Crypto, EncryptsPiecesLikeTheWhole)
{
    const Bytes key = RandomBytes(16), iv = RandomBytes(16), data = RandomBytes(10007);
    const Bytes expected = EncryptByOpenSsl("SM4-CBC", key, iv, data, true);
    const HANDLE handle = SessionKey(key, SGD_SM4_CBC, 1, iv);

    Bytes encrypted;
    InPieces(data, [&](const BYTE *piece, ULONG length) {
        BYTE buffer[200];
        std::copy_n(piece, length, buffer);
        ULONG needed = 0, written = sizeof buffer;
        EXPECT_EQ(SKF_EncryptUpdate(handle, buffer, length, nullptr, &needed), 0u);
        EXPECT_EQ(SKF_EncryptUpdate(handle, buffer, length, buffer, &written), 0u); // in place
        EXPECT_EQ(written, needed);
        encrypted.insert(encrypted.end(), buffer, buffer + written);
    });
    BYTE last[16];
    ULONG length = sizeof last;
    EXPECT_EQ(SKF_EncryptFinal(handle, last, &length), 0u);
    encrypted.insert(encrypted.end(), last, last + length);
    EXPECT_EQ(encrypted, expected);

    BLOCKCIPHERPARAM parameters{{}, 0, 1, 0}; // the vector of before
    EXPECT_EQ(SKF_DecryptInit(handle, parameters), 0u);
    Bytes decrypted(encrypted.size());
    length = static_cast<ULONG>(decrypted.size());
    EXPECT_EQ(SKF_DecryptUpdate(handle, encrypted.data(), length, decrypted.data(), &length), 0u);
    EXPECT_TRUE(std::equal(data.begin(), data.end(), decrypted.begin()));
    EXPECT_EQ(length, encrypted.size()); // the padding stays in
}

TEST_F(Crypto, EncryptsInOneGo)
{
    const Bytes key = RandomBytes(16), iv = RandomBytes(16), data = RandomBytes(4096);
    Bytes result(data.size());
    ULONG length = static_cast<ULONG>(result.size());
    const HANDLE cbc = SessionKey(key, SGD_SM4_CBC, 0, iv);
    for (int i = 0; i < 2; ++i) { // each begins with the vector
        EXPECT_EQ(SKF_Encrypt(cbc, data.data(), length, result.data(), &length), 0u);
        EXPECT_EQ(result, EncryptByOpenSsl("SM4-CBC", key, iv, data, false));
    }
    EXPECT_EQ(SKF_Decrypt(cbc, result.data(), length, result.data(), &length), 0u);
    EXPECT_EQ(result, data);

    const Bytes block = FromHex("0123456789ABCDEFFEDCBA9876543210");
    length = 16;
    EXPECT_EQ(SKF_Encrypt(SessionKey(block, SGD_SM4_ECB, 0, {}), block.data(), 16, result.data(),
                          &length),
              0u);
    result.resize(length);
    EXPECT_EQ(result, FromHex("681EDF34D206965E86B3E94F536E4246"));
}

TEST_F(Crypto, EncryptsForThreadsThatShareASessionKey)
{
    const Bytes key = RandomBytes(16), iv = RandomBytes(16), data = RandomBytes(64);
    const Bytes expected = EncryptByOpenSsl("SM4-CBC", key, iv, data, false);
    const HANDLE handle = SessionKey(key, SGD_SM4_CBC, 0, iv);
    const auto encrypt = [&] {
        int others = 0;
        Bytes result(data.size());
        for (int i = 0; i < 200000; ++i) {
            ULONG length = static_cast<ULONG>(result.size());
            SKF_Encrypt(handle, data.data(), length, result.data(), &length);
            others += result != expected;
        }
        EXPECT_EQ(others, 0);
    };
    std::thread other(encrypt);
    encrypt();
    other.join();
}

TEST_F(Crypto, RefusesARestThatNothingFillsUp)
{
    const HANDLE handle = SessionKey(Bytes(16), SGD_SM4_ECB, 0, {});
    BYTE buffer[32] = {};
    ULONG length = sizeof buffer;
    EXPECT_EQ(SKF_EncryptUpdate(handle, buffer, 20, buffer, &length), 0u);
    EXPECT_EQ(length, 16u);
    EXPECT_EQ(SKF_EncryptFinal(handle, buffer, &length), ULONG{SAR_INDATALENERR});
    EXPECT_EQ(SKF_Encrypt(handle, buffer, 20, buffer, &length), ULONG{SAR_INDATALENERR});
}

TEST_F(Crypto, TakesSm4ForNoOtherCipher)
{
    struct
    {
        ULONG algorithm;
        ULONG result;
    } const cases[] = {
        {0x401, 0},
        {0x402, 0},
        {0x410, 0},
        {1, 0},
        {2, 0},
        {16, 0},
        {0x101, SAR_NOTSUPPORTYETERR},
        {0x202, SAR_NOTSUPPORTYETERR},
        {0x404, SAR_NOTSUPPORTYETERR},
        {0, SAR_NOTSUPPORTYETERR},
    };
    for (const auto &one : cases) {
        HANDLE handle = nullptr;
        EXPECT_EQ(SKF_SetSymmKey(device, Bytes(16).data(), one.algorithm, &handle), one.result)
            << std::hex << one.algorithm;
    }
}

TEST_F(Crypto, KeepsAMacUntilThereIsRoomForIt)
{
    const Bytes key = RandomBytes(16), data = RandomBytes(8192);
    const Bytes encrypted = EncryptByOpenSsl("SM4-CBC", key, Bytes(16), data, false);
    const Bytes expected(encrypted.end() - 16, encrypted.end());
    HANDLE session = nullptr;
    ASSERT_EQ(SKF_SetSymmKey(device, key.data(), SGD_SM4_MAC, &session), 0u);
    const BLOCKCIPHERPARAM parameters{};
    HANDLE mac = nullptr;
    Bytes value(16);
    ULONG length = 15;

    EXPECT_EQ(SKF_MacInit(session, &parameters, &mac), 0u);
    EXPECT_EQ(SKF_Mac(mac, data.data(), 8192, value.data(), &length), ULONG{SAR_BUFFER_TOO_SMALL});
    EXPECT_EQ(SKF_Mac(mac, data.data(), 8192, value.data(), &length), 0u);
    EXPECT_EQ(value, expected);

    EXPECT_EQ(SKF_MacInit(session, &parameters, &mac), 0u);
    EXPECT_EQ(SKF_MacUpdate(mac, data.data(), 16), 0u);
    EXPECT_EQ(SKF_MacUpdate(mac, data.data() + 16, 8192 - 16), 0u);
    length = 15;
    EXPECT_EQ(SKF_MacFinal(mac, value.data(), &length), ULONG{SAR_BUFFER_TOO_SMALL});
    EXPECT_EQ(SKF_MacFinal(mac, value.data(), &length), 0u);
    EXPECT_EQ(value, expected);
    EXPECT_EQ(SKF_CloseHandle(mac), ULONG{SAR_INVALIDHANDLEERR});
}

TEST_F(Crypto, DigestsLikeThePublishedExamples)
{
    const ECCPUBLICKEYBLOB signer =
        PublicKey("09F9DF311E5421A150DD7D161E4BC5C672179FAD1833FC076BB08FF356F35020",
                  "CCEA490CE26775A52DC6EA718CC1AA600AED05FBF35E084A6632F6072DA9AD13");
    const std::string message = "message digest", abc = "abc";
    EXPECT_EQ(Digest(SGD_SM3, nullptr, "", {abc.begin(), abc.end()}),
              FromHex("66C7F0F462EEEDD9D1F2D46BDC10E4E24167C4875CF2F7A2297DA02B8F4BA8E0"));
    EXPECT_EQ(Digest(SGD_SHA256, nullptr, "", {abc.begin(), abc.end()}),
              FromHex("BA7816BF8F01CFEA414140DE5DAE2223B00361A396177A9CB410FF61F20015AD"));
    EXPECT_EQ(Digest(SGD_SM3, &signer, kId, {message.begin(), message.end()}),
              FromHex("F0B43E94BA45ACCAACE692ED534382EB17E6AB5A19CE7B31F4486FDFC0D28640"));
}

TEST_F(Crypto, SignsForOpenSslAndVerifiesWhatItSigned)
{
    const HAPPLICATION application = Open(device, "First");
    ASSERT_EQ(LogIn(application, kFirstPin), 0u);
    const ECCPUBLICKEYBLOB publicKey = MakeContainer(application, "new");
    const Bytes message = RandomBytes(5000);
    const Bytes digest = Digest(SGD_SM3, &publicKey, kId, message);
    ECCSIGNATUREBLOB signature;
    EXPECT_EQ(SKF_ECCSignData(OpenContainer(application, "new"), digest.data(), 32, &signature),
              0u);
    EXPECT_TRUE(OpenSslKey(publicKey).Verifies(kId, message, signature));

    const OpenSslKey other;
    const ECCPUBLICKEYBLOB otherKey = other.Blob();
    const Bytes otherDigest = Digest(SGD_SM3, &otherKey, kId, message);
    signature = other.Sign(kId, message);
    EXPECT_EQ(SKF_ECCVerify(device, &otherKey, otherDigest.data(), 32, &signature), 0u);
    signature.s[63] ^= 1;
    EXPECT_NE(SKF_ECCVerify(device, &otherKey, otherDigest.data(), 32, &signature), 0u);
}

TEST_F(Crypto, CarriesSessionKeysAndSecrets)
{
    const HAPPLICATION application = Open(device, "First");
    ASSERT_EQ(LogIn(application, kFirstPin), 0u);
    const ECCPUBLICKEYBLOB publicKey = MakeContainer(application, "new");
    const Bytes key = RandomBytes(16), data = RandomBytes(64);
    Bytes memory(sizeof(ECCCIPHERBLOB) + 16);
    auto &wrapped = *reinterpret_cast<ECCCIPHERBLOB *>(memory.data());
    EXPECT_EQ(SKF_ExtECCEncrypt(device, &publicKey, key.data(), 16, &wrapped), 0u);
    EXPECT_EQ(wrapped.CipherLen, 16u);
    HANDLE session = nullptr;
    const auto length = static_cast<ULONG>(memory.size());
    EXPECT_EQ(SKF_ImportSessionKey(OpenContainer(application, "new"), SGD_SM4_ECB, memory.data(),
                                   length, &session),
              0u);
    Bytes encrypted(64);
    ULONG written = 64;
    EXPECT_EQ(SKF_Encrypt(session, data.data(), 64, encrypted.data(), &written), 0u);
    EXPECT_EQ(encrypted, EncryptByOpenSsl("SM4-ECB", key, {}, data, false));

    const ECCPUBLICKEYBLOB other =
        PublicKey("09F9DF311E5421A150DD7D161E4BC5C672179FAD1833FC076BB08FF356F35020",
                  "CCEA490CE26775A52DC6EA718CC1AA600AED05FBF35E084A6632F6072DA9AD13");
    ECCPRIVATEKEYBLOB secret{256, {}};
    std::copy_n(FromHex("3945208F7B2144B13F36E38AC6D39F95889393692860B51A42FB81EF4DF7C5B8").data(),
                32, secret.PrivateKey + 32);
    EXPECT_EQ(SKF_ExtECCEncrypt(device, &other, key.data(), 16, &wrapped), 0u);
    Bytes plain(16);
    written = 15;
    EXPECT_EQ(SKF_ExtECCDecrypt(device, &secret, &wrapped, plain.data(), &written),
              ULONG{SAR_BUFFER_TOO_SMALL});
    EXPECT_EQ(written, 16u);
    EXPECT_EQ(SKF_ExtECCDecrypt(device, &secret, &wrapped, plain.data(), &written), 0u);
    EXPECT_EQ(plain, key);
}
