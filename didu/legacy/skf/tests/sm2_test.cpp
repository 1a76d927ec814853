#include "didu/legacy/skf/tests/container_test.h"
#include "didu/testkit/crypto/sm2.h"

#include <cstddef>

namespace
{

class Sm2Test : public ContainerTest
{
protected:
    // A record with room for a cipher's text
    struct Cipher
    {
        explicit Cipher(size_t text = 1000) : bytes(sizeof(ECCCIPHERBLOB) + text) {}
        ECCCIPHERBLOB *operator->() { return reinterpret_cast<ECCCIPHERBLOB *>(bytes.data()); }
        operator ECCCIPHERBLOB *() { return operator->(); }
        Bytes bytes;
    };
    static ULONG Sign(HCONTAINER with, const Bytes &digest, ECCSIGNATUREBLOB &signature)
    {
        return SKF_ECCSignData(with, digest.data(), ULONG(digest.size()), &signature);
    }
    ULONG Verify(const ECCPUBLICKEYBLOB &signer, const Bytes &digest,
                 const ECCSIGNATUREBLOB &signature)
    {
        return SKF_ExtECCVerify(device, &signer, digest.data(), ULONG(digest.size()), &signature);
    }
};

TEST_F(Sm2Test, SignsAsPublished)
{
    key.QueueRandom(FromHex(std::string(kPublishedPrivate) + kPublishedSecret));
    ECCPUBLICKEYBLOB signer{};
    ASSERT_EQ(SKF_GenECCKeyPair(container, SGD_SM2_1, &signer), SAR_OK);
    EXPECT_EQ(signer.BitLen, 256u);
    EXPECT_EQ(End(signer.XCoordinate, 64), std::string(64, '0') + kPublishedX);
    const Bytes digest = Digest("message digest", signer);
    EXPECT_EQ(ToHex(digest), "F0B43E94BA45ACCAACE692ED534382EB17E6AB5A19CE7B31F4486FDFC0D28640");
    ECCSIGNATUREBLOB signature;
    memset(&signature, 0xAA, sizeof signature);
    ASSERT_EQ(Sign(container, digest, signature), SAR_OK);
    EXPECT_EQ(End(signature.r, 64), std::string(64, '0') +
                                        "F5A03B0648D2C4630EEAC513E1BB81A15944DA38"
                                        "27D5B74143AC7EACEEE720B3");
    EXPECT_EQ(End(signature.s), "B1B6AA29DF212FD8763182BC0D421CA1BB9038FD1F7F42D4840B69C485BBC1AA");

    EXPECT_EQ(Verify(signer, digest, signature), SAR_OK);
    for (BYTE *changed : {&signature.r[40], &signature.s[63], &signer.XCoordinate[50]}) {
        *changed ^= 1;
        EXPECT_EQ(Verify(signer, digest, signature), SAR_FAIL);
        *changed ^= 1;
    }
    EXPECT_EQ(Verify(signer, Bytes(20), signature), SAR_INVALIDPARAMERR);
}

TEST_F(Sm2Test, OpensslAcceptsSignaturesOfBothPairs)
{
    for (const bool isSignature : {true, false}) {
        const ECCPUBLICKEYBLOB signer = NewSm2Pair(container, isSignature);
        const Bytes digest = Digest("what is signed", signer);
        ECCSIGNATUREBLOB signature{};
        ASSERT_EQ(SKF_ECCSignDataExZN(container, isSignature, digest.data(), 32, &signature),
                  SAR_OK);
        File("message", {'w', 'h', 'a', 't', ' ', 'i', 's', ' ', 's', 'i', 'g', 'n', 'e', 'd'});
        File("key", SubjectPublicKeyInfo(signer));
        // Numbers with a zero in front are right whatever they are: BER allows it to nobody, so
        // openssl writes them anew.
        std::ofstream(folder / "config")
            << "asn1 = SEQUENCE:s\n[s]\nr = INTEGER:0x" << End(signature.r) << "\ns = INTEGER:0x"
            << End(signature.s) << "\n";
        ASSERT_TRUE(Openssl("asn1parse -genconf config -noout -out signature"));
        const std::string verify =
            "pkeyutl -verify -pubin -keyform DER -inkey key -rawin -digest sm3 -sigfile signature "
            "-in message -pkeyopt distid:";
        EXPECT_TRUE(Openssl(verify + kIdentity));
        EXPECT_FALSE(Openssl(verify + "somebody"));
    }
}

TEST_F(Sm2Test, DeciphersWhatIsPublished)
{
    // The point is [k]G.
    const std::string point = ToHex(sm2::PublicKey(FromHex(kPublishedSecret)));
    EXPECT_EQ(point.substr(0, 64),
              "04EBFC718E8D1798620432268E77FEB6415E2EDE0E073C0F4F640ECD2E149A73");
    Cipher cipher;
    Put(cipher->XCoordinate, FromHex(point.substr(0, 64)));
    Put(cipher->YCoordinate, FromHex(point.substr(64)));
    const Bytes text = FromHex("21886CA989CA9C7D58087307CA93092D651EFA"),
                hash = FromHex("59983C18F809E262923C53AEC295D30383B54E39D609D160AFCB1908D0BD8766");
    cipher->CipherLen = ULONG(text.size());
    std::copy(text.begin(), text.end(), cipher->Cipher);
    std::copy(hash.begin(), hash.end(), cipher->HASH);

    const ECCPUBLICKEYBLOB publicKey = Published();
    const ECCPRIVATEKEYBLOB privateKey = PrivateKey(FromHex(kPublishedPrivate));
    ASSERT_EQ(SKF_ImportExtECCKeyPair(container, 0, &publicKey, &privateKey), SAR_OK);
    const auto onHost = [&](BYTE *buffer, ULONG *length) {
        return SKF_ExtECCDecrypt(device, &privateKey, cipher, buffer, length);
    };
    const auto onCard = [&](BYTE *buffer, ULONG *length) {
        return SKF_ECCDecrypt(container, 0, cipher, buffer, length);
    };
    const std::string expected = "encryption standard";
    EXPECT_EQ(Fetch(onHost), Bytes(expected.begin(), expected.end()));
    EXPECT_EQ(Fetch(onCard), Bytes(expected.begin(), expected.end()));

    cipher->HASH[7] ^= 1;
    Fetch(onHost, SAR_FAIL);
    Fetch(onCard, SAR_FAIL);
    cipher->HASH[7] ^= 1;
    cipher->YCoordinate[40] ^= 1; // no point any more
    Fetch(onHost, SAR_FAIL);
}

TEST_F(Sm2Test, EnciphersTextsOfAnyLength)
{
    const ECCPUBLICKEYBLOB reader = NewSm2Pair(container, false);
    for (const size_t length : {1u, 2u, 31u, 32u, 33u, 800u}) {
        const std::string text = Content(length);
        Cipher cipher;
        ASSERT_EQ(SKF_ExtECCEncrypt(device, &reader, Data(text), ULONG(length), cipher), SAR_OK);
        EXPECT_EQ(cipher->CipherLen, length);
        EXPECT_EQ(Fetch([&](BYTE *buffer, ULONG *size) {
                      return SKF_ECCDecryptExZN(container, 0, cipher, buffer, size);
                  }),
                  Bytes(text.begin(), text.end()))
            << length;
    }
    // Where the key stream is nothing but zeros, a text would stand there readable.
    for (int i = 0; i < 2000; ++i) {
        Cipher cipher;
        const BYTE text = 0x5A;
        ASSERT_EQ(SKF_ExtECCEncrypt(device, &reader, &text, 1, cipher), SAR_OK);
        ASSERT_NE(cipher->Cipher[0], text);
    }
}

TEST_F(Sm2Test, SignsAnyDataWithCallersKeys)
{
    const ECCPRIVATEKEYBLOB signer = PrivateKey(FromHex(kPublishedPrivate));
    const Bytes digest(32, 0xFF); // above the curve's order
    ECCSIGNATUREBLOB signature{};
    ASSERT_EQ(SKF_ExtECCSign(device, &signer, digest.data(), 32, &signature), SAR_OK);
    EXPECT_EQ(Verify(Published(), digest, signature), SAR_OK);
    Bytes longer(40);
    std::copy(digest.begin(), digest.end(), longer.begin() + 8); // the same number
    ASSERT_EQ(SKF_ExtECCSign(device, &signer, longer.data(), 40, &signature), SAR_OK);
    EXPECT_EQ(Verify(Published(), digest, signature), SAR_OK);

    // Zero, the curve's order less one and the order itself are no keys.
    const std::string order = "FFFFFFFEFFFFFFFFFFFFFFFFFFFFFFFF7203DF6B21C6052B53BBF40939D541";
    for (const std::string &number : {std::string("00"), order + "22", order + "23"}) {
        const ECCPRIVATEKEYBLOB none = PrivateKey(FromHex(number));
        EXPECT_EQ(SKF_ExtECCSign(device, &none, digest.data(), 32, &signature), SAR_FAIL);
    }
}

TEST_F(Sm2Test, HandlesOfDeletedContainersSignNothing)
{
    const HCONTAINER other = MakeContainer(application, "other");
    NewSm2Pair(container);
    NewSm2Pair(other);
    ASSERT_EQ(SKF_DeleteContainer(application, "keys"), SAR_OK);
    const HCONTAINER inItsPlace = MakeContainer(application, "new");
    NewSm2Pair(inItsPlace);
    ECCSIGNATUREBLOB signature{};
    ECCPUBLICKEYBLOB made{};
    EXPECT_EQ(Sign(container, Bytes(32), signature), SAR_INVALIDPARAMERR);
    EXPECT_EQ(SKF_GenECCKeyPair(container, 0, &made), SAR_INVALIDPARAMERR);
    EXPECT_EQ(Sign(inItsPlace, Bytes(32), signature), SAR_OK);
    SKF_ClearSecureState(application);
    EXPECT_EQ(Sign(inItsPlace, Bytes(32), signature), SAR_USER_NOT_LOGGED_IN);
}

TEST_F(Sm2Test, ContainersWithoutKeysSaySo)
{
    ECCSIGNATUREBLOB signature{};
    EXPECT_EQ(Sign(container, Bytes(32), signature), SAR_FILE_NOT_EXIST);
    const auto publicKey = [&](BYTE *blob, ULONG *length) {
        return SKF_ExportPublicKey(container, 1, blob, length);
    };
    Fetch(publicKey, SAR_KEYNOTFOUNTERR);
    const ECCPUBLICKEYBLOB made = NewSm2Pair(container);
    const Bytes exported = Fetch(publicKey);
    ASSERT_EQ(exported.size(), sizeof made);
    EXPECT_EQ(memcmp(exported.data(), &made, sizeof made), 0);
}

// ---- Agreements: both sides have to have the same key ----

class AgreementTest : public Sm2Test
{
protected:
    // A block under that session key
    static std::string BlockUnder(HANDLE sessionKey)
    {
        BLOCKCIPHERPARAM parameters{};
        EXPECT_EQ(SKF_EncryptInit(sessionKey, parameters), SAR_OK);
        Bytes block(16);
        ULONG length = 16;
        EXPECT_EQ(SKF_Encrypt(sessionKey, Bytes(16).data(), 16, block.data(), &length), SAR_OK);
        EXPECT_EQ(SKF_CloseHandle(sessionKey), SAR_OK);
        return ToHex(block);
    }
    void Import(HCONTAINER into, const std::string &privateKey)
    {
        const ECCPUBLICKEYBLOB publicKey = PublicKey(sm2::PublicKey(FromHex(privateKey)));
        const ECCPRIVATEKEYBLOB number = PrivateKey(FromHex(privateKey));
        ASSERT_EQ(SKF_ImportExtECCKeyPair(into, 0, &publicKey, &number), SAR_OK);
    }
    static ECCPUBLICKEYBLOB KeyOf(const std::string &privateKey)
    {
        return PublicKey(sm2::PublicKey(FromHex(privateKey)));
    }

    const BYTE *const identity = reinterpret_cast<const BYTE *>(kIdentity);
    const std::string sponsorKey =
        "81EB26E941BB5AF16DF116495F90695272AE2CD63D6C4AE1678418BE48230029";
    const std::string responderKey =
        "785129917D45A9EA5437A59356B82338EAADDA6CEB199088F14AE10DEFA229B5";
};

TEST_F(AgreementTest, KeysAreAsPublished)
{
    const HCONTAINER other = MakeContainer(application, "other");
    Import(container, sponsorKey);
    Import(other, responderKey);
    key.QueueRandom(FromHex("D4DE15474DB74D06491C440D305E012400990F3E390C7E87153C12DB2EA60BB3"
                            "7E07124814B309489125EAED101113164EBF0F3458C5BD88335C1F9D596243D6"));
    const ECCPUBLICKEYBLOB sponsor = KeyOf(sponsorKey), responder = KeyOf(responderKey);
    ECCPUBLICKEYBLOB sponsorTemporary{}, responderTemporary{};
    HANDLE agreement = nullptr, sponsorsKey = nullptr, respondersKey = nullptr;
    ASSERT_EQ(SKF_GenerateAgreementDataWithECC(container, SGD_SM4_ECB, &sponsorTemporary, identity,
                                               16, &agreement),
              SAR_OK);
    ASSERT_EQ(SKF_GenerateAgreementDataAndKeyWithECC(other, SGD_SM4_ECB, &sponsor,
                                                     &sponsorTemporary, &responderTemporary,
                                                     identity, 16, identity, 16, &respondersKey),
              SAR_OK);

    // In between others use the key, and the container gets another place.
    SKF_CloseContainer(container);
    const HAPPLICATION second = MakeOpenApplication(device, "Second");
    SKF_CloseApplication(second);
    ASSERT_EQ(SKF_GenerateKeyWithECC(agreement, &responder, &responderTemporary, identity, 16,
                                     &sponsorsKey),
              SAR_OK);
    HANDLE published = nullptr;
    ASSERT_EQ(SKF_SetSymmKey(device, FromHex("6C89347354DE2484C60B4AB1FDE4C6E5").data(),
                             SGD_SM4_ECB, &published),
              SAR_OK);
    const std::string expected = BlockUnder(published);
    EXPECT_EQ(BlockUnder(sponsorsKey), expected);
    EXPECT_EQ(BlockUnder(respondersKey), expected);
    EXPECT_EQ(SKF_CloseHandle(agreement), SAR_OK);
    EXPECT_EQ(SKF_CloseHandle(agreement), SAR_INVALIDPARAMERR);
    EXPECT_EQ(SKF_GenerateKeyWithECC(agreement, &responder, &responderTemporary, identity, 16,
                                     &sponsorsKey),
              SAR_INVALIDPARAMERR);
}

TEST_F(AgreementTest, FailuresLeaveNoSessionOnTheCard)
{
    Import(container, sponsorKey);
    const ECCPUBLICKEYBLOB peer = KeyOf(responderKey);
    ECCPUBLICKEYBLOB temporary{};
    HANDLE made = nullptr;
    for (int i = 0; i < 10; ++i) // the card has room for four
        EXPECT_EQ(SKF_GenerateAgreementDataAndKeyWithECC(container, 0x999, &peer, &peer, &temporary,
                                                         identity, 16, identity, 16, &made),
                  SAR_INVALIDPARAMERR);
    for (int i = 0; i < 10; ++i) {
        ASSERT_EQ(SKF_GenerateAgreementDataWithECC(container, SGD_SM4_CBC, &temporary, identity, 16,
                                                   &made),
                  SAR_OK)
            << i;
        EXPECT_EQ(SKF_CloseHandle(made), SAR_OK);
    }
}

} // namespace
