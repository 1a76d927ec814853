#include "didu/legacy/skf/tests/container_test.h"
#include "didu/testkit/crypto/ciphers.h"
#include "didu/testkit/crypto/sm2.h"

#include <functional>
#include <openssl/evp.h>
#include <openssl/x509.h>

namespace
{

// Key pairs that come into a container, or are made there, beside a certificate.
class KeyPairsTest : public ContainerTest
{
protected:
    using ContainerTest::ContainerTest;

    // A pair for encipherment as a centre sends it: wrapped for the container's signature key.
    Bytes Envelope(const ECCPUBLICKEYBLOB &signer)
    {
        const Bytes secret(32, 0x31), wrappingKey(16, 0x5A);
        Bytes record(sizeof(ENVELOPEDKEYBLOB) + wrappingKey.size());
        auto *envelope = reinterpret_cast<ENVELOPEDKEYBLOB *>(record.data());
        envelope->ulSymmAlgID = SGD_SM4_ECB;
        envelope->ulBits = 256;
        Put(envelope->cbEncryptedPriKey, ciphers::Encrypt("SM4-ECB", wrappingKey, {}, secret));
        envelope->PubKey = PublicKey(sm2::PublicKey(secret));
        EXPECT_EQ(
            SKF_ExtECCEncrypt(device, &signer, wrappingKey.data(), 16, &envelope->ECCCipherBlob),
            SAR_OK);
        return record;
    }
    struct RsaEnvelope
    {
        Bytes wrappingKey, pair;
    };
    RsaEnvelope EnvelopeFor(const RSAPUBLICKEYBLOB &signer)
    {
        const Bytes wrappingKey(16, 0x5A);
        RsaEnvelope envelope{Bytes(128), {}};
        ULONG length = 128;
        EXPECT_EQ(SKF_ExtRSAPubKeyOperation(device, &signer, wrappingKey.data(), 16,
                                            envelope.wrappingKey.data(), &length),
                  SAR_OK);
        EVP_PKEY *made = EVP_RSA_gen(1024);
        uint8_t *der = nullptr;
        Bytes pair(size_t(i2d_PrivateKey(made, &der)));
        std::copy_n(der, pair.size(), pair.begin());
        OPENSSL_free(der);
        EVP_PKEY_free(made);
        pair.resize((pair.size() + 15) / 16 * 16);
        envelope.pair = ciphers::Encrypt("SM4-ECB", wrappingKey, {}, pair);
        return envelope;
    }

    // Whatever the record tells is there, or the key says so.
    void ExpectSoundPair(bool isSignature, const std::string &when)
    {
        ULONG length = 268;
        Bytes blob(length), signature(256);
        const ULONG result = SKF_ExportPublicKey(container, isSignature, blob.data(), &length);
        if (result != SAR_OK) {
            EXPECT_EQ(result, SAR_KEYNOTFOUNTERR) << when;
            return;
        }
        ECCSIGNATUREBLOB record{};
        ULONG size = 256;
        EXPECT_EQ(length == sizeof(ECCPUBLICKEYBLOB)
                      ? SKF_ECCSignDataExZN(container, isSignature, blob.data(), 32, &record)
                      : SKF_RSASignDataExZN(container, isSignature, blob.data(), 32,
                                            signature.data(), &size),
                  SAR_OK)
            << when;
    }

    // Lets every command of it fail in turn.
    void FailEverywhere(const std::string &name, KeyFault::Kind kind,
                        const std::function<ULONG()> &work)
    {
        ASSERT_EQ(ImportCertificate(container, "signature certificate", true), SAR_OK);
        ASSERT_EQ(ImportCertificate(container, "exchange certificate", false), SAR_OK);
        int command = 0;
        for (bool isOver = false; !isOver; ++command) {
            key.Plan({kind, KeyFault::kAnyCommand, 0x6581, command});
            key.ResetCounts();
            const ULONG result = work();
            isOver = key.Count() <= command;
            key.ForgetFaults();
            if (isOver) {
                EXPECT_EQ(result, SAR_OK) << name;
            }
            const std::string when = name + " without command " + std::to_string(command);
            EXPECT_EQ(ContainersOf(application), std::vector<std::string>{"keys"}) << when;
            ExpectSoundPair(true, when);
            ExpectSoundPair(false, when);
            EXPECT_EQ(CertificateOf(container, true), "signature certificate") << when;
            EXPECT_EQ(CertificateOf(container, false), "exchange certificate") << when;
        }
        EXPECT_GT(command, 5) << name;
    }
    void ExpectFreePlacesOnTheCard(int places = 16)
    {
        for (int i = 0; i < places; ++i) {
            HANDLE made = nullptr;
            ASSERT_EQ(SKF_SetSymmKey(device, Bytes(16).data(), SGD_SM1_ECB, &made), SAR_OK) << i;
        }
    }
};

TEST_F(KeyPairsTest, EveryFailureLeavesASoundContainer)
{
    ECCPUBLICKEYBLOB made{};
    for (const KeyFault::Kind kind : {KeyFault::Status, KeyFault::LoseAnswer}) {
        FailEverywhere("SM2 generation", kind,
                       [&] { return SKF_GenECCKeyPair(container, 0, &made); });
        FailEverywhere("exchange pair", kind,
                       [&] { return SKF_GenECCKeyPairExZN(container, 0, 0, &made); });
        const ECCPRIVATEKEYBLOB secret = PrivateKey(FromHex(kPublishedPrivate));
        const ECCPUBLICKEYBLOB published = Published();
        FailEverywhere("plain import", kind,
                       [&] { return SKF_ImportExtECCKeyPair(container, 1, &published, &secret); });
        const Bytes envelope = Envelope(published);
        FailEverywhere("wrapped import", kind, [&] {
            return SKF_ImportECCKeyPair(
                container, reinterpret_cast<const ENVELOPEDKEYBLOB *>(envelope.data()));
        });
    }
    // The number of one session was in an answer that got lost.
    ExpectFreePlacesOnTheCard(15);
}

TEST_F(KeyPairsTest, EveryFailureWithRsaLeavesASoundContainer)
{
    RSAPUBLICKEYBLOB signer{};
    FailEverywhere("RSA generation", KeyFault::Status,
                   [&] { return SKF_GenRSAKeyPair(container, 1024, &signer); });
    const RsaEnvelope envelope = EnvelopeFor(signer);
    FailEverywhere("wrapped import", KeyFault::Status, [&] {
        return SKF_ImportRSAKeyPair(container, SGD_SM4_ECB, envelope.wrappingKey.data(), 128,
                                    envelope.pair.data(), ULONG(envelope.pair.size()));
    });
    ExpectFreePlacesOnTheCard();
}

// A command may be longer than a frame.
class ShortFramesTest : public KeyPairsTest
{
protected:
    static OlderKeyOptions ShortFrames()
    {
        OlderKeyOptions options;
        options.shortFrames = true;
        return options;
    }
    ShortFramesTest() : KeyPairsTest(ShortFrames()) {}
};

TEST_F(ShortFramesTest, TakeRsaPairs)
{
    RSAPUBLICKEYBLOB signer{};
    ASSERT_EQ(SKF_GenRSAKeyPair(container, 1024, &signer), SAR_OK);
    const RsaEnvelope envelope = EnvelopeFor(signer);
    EXPECT_EQ(SKF_ImportRSAKeyPair(container, SGD_SM4_ECB, envelope.wrappingKey.data(), 128,
                                   envelope.pair.data(), ULONG(envelope.pair.size())),
              SAR_OK);
    ExpectSoundPair(false, "import");
}

TEST_F(KeyPairsTest, RefusedReplacementsKeepTheOldPair)
{
    const ECCPUBLICKEYBLOB signer = NewSm2Pair(container), reader = NewSm2Pair(container, false);
    const Bytes good = Envelope(signer);
    const auto import = [&](const std::function<void(ENVELOPEDKEYBLOB &)> &change) {
        Bytes changed = good;
        change(*reinterpret_cast<ENVELOPEDKEYBLOB *>(changed.data()));
        return SKF_ImportECCKeyPair(container,
                                    reinterpret_cast<const ENVELOPEDKEYBLOB *>(changed.data()));
    };
    EXPECT_EQ(import([](ENVELOPEDKEYBLOB &e) { e.ulBits = 1024; }), SAR_INVALIDPARAMERR);
    EXPECT_EQ(import([](ENVELOPEDKEYBLOB &e) { e.ulSymmAlgID = SGD_SM4_MAC; }),
              SAR_INVALIDPARAMERR);
    EXPECT_EQ(import([](ENVELOPEDKEYBLOB &e) { e.ECCCipherBlob.CipherLen = 0xFFFFFFFF; }),
              SAR_INVALIDPARAMERR);
    EXPECT_NE(import([](ENVELOPEDKEYBLOB &e) { e.ECCCipherBlob.HASH[0] ^= 1; }), SAR_OK);
    SKF_ClearSecureState(application);
    ECCPUBLICKEYBLOB made{};
    EXPECT_EQ(SKF_GenECCKeyPairExZN(container, 0, 0, &made), SAR_USER_NOT_LOGGED_IN);
    LogIn(application);
    const Bytes kept = Fetch(
        [&](BYTE *blob, ULONG *length) { return SKF_ExportPublicKey(container, 0, blob, length); });
    EXPECT_EQ(memcmp(kept.data(), &reader, sizeof reader), 0);

    // Some write the private key to the beginning of its field.
    EXPECT_EQ(import([](ENVELOPEDKEYBLOB &e) {
                  std::copy_n(e.cbEncryptedPriKey + 32, 32, e.cbEncryptedPriKey);
                  std::fill_n(e.cbEncryptedPriKey + 32, 32, BYTE(0));
              }),
              SAR_OK);
}

TEST_F(KeyPairsTest, ManyImportsLeaveNoSessionOnTheCard)
{
    const Bytes envelope = Envelope(NewSm2Pair(container));
    for (int i = 0; i < 200; ++i)
        ASSERT_EQ(SKF_ImportECCKeyPair(container,
                                       reinterpret_cast<const ENVELOPEDKEYBLOB *>(envelope.data())),
                  SAR_OK)
            << i;
    ExpectFreePlacesOnTheCard();
}

} // namespace
