#include "didu/legacy/skf/tests/container_test.h"
#include "didu/testkit/crypto/ciphers.h"
#include "didu/testkit/crypto/rsa.h"

namespace
{

class RsaTest : public ContainerTest
{
protected:
    static Bytes DigestInfo(const std::string &message)
    {
        Bytes info = FromHex("3031300D060960864801650304020105000420");
        Append(info, ciphers::Digest("SHA256", {message.begin(), message.end()}));
        return info;
    }
    template <typename Record>
    static Bytes ModulusOf(const Record &key)
    {
        return {std::end(key.Modulus) - key.BitLen / 8, std::end(key.Modulus)};
    }
    static RSAPRIVATEKEYBLOB ToBlob(const rsa::Key &key)
    {
        RSAPRIVATEKEYBLOB blob{};
        blob.AlgID = SGD_RSA;
        blob.BitLen = ULONG(key.Length() * 8);
        Put(blob.Modulus, key.modulus);
        Put(blob.PublicExponent, key.publicExponent);
        Put(blob.PrivateExponent, key.privateExponent);
        Put(blob.Prime1, key.prime1);
        Put(blob.Prime2, key.prime2);
        Put(blob.Prime1Exponent, key.exponent1);
        Put(blob.Prime2Exponent, key.exponent2);
        Put(blob.Coefficient, key.coefficient);
        return blob;
    }
    static RSAPUBLICKEYBLOB PublicPart(const RSAPRIVATEKEYBLOB &key)
    {
        RSAPUBLICKEYBLOB blob{};
        memcpy(&blob, &key, sizeof blob);
        return blob;
    }
};

TEST_F(RsaTest, SignsWithPaddingUnlessTheBlockIsWhole)
{
    for (const ULONG bits : {1024u, 2048u}) {
        RSAPUBLICKEYBLOB signer{};
        ASSERT_EQ(SKF_GenRSAKeyPair(container, bits, &signer), SAR_OK);
        EXPECT_EQ(signer.BitLen, bits);
        rsa::Key publicKey;
        publicKey.modulus = ModulusOf(signer);
        publicKey.publicExponent = {1, 0, 1};
        const Bytes info = DigestInfo("message");
        const auto sign = [&](const Bytes &data) {
            return Fetch([&](BYTE *buffer, ULONG *length) {
                return SKF_RSASignData(container, data.data(), ULONG(data.size()), buffer, length);
            });
        };
        Bytes signature = sign(info);
        EXPECT_EQ(rsa::PublicOperation(publicKey, signature), rsa::PadForSignature(info, bits / 8));
        Bytes whole(bits / 8, 0x11);
        EXPECT_EQ(rsa::PublicOperation(publicKey, sign(whole)), whole);

        const auto verify = [&] {
            return SKF_RSAVerify(device, &signer, info.data(), ULONG(info.size()), signature.data(),
                                 ULONG(signature.size()));
        };
        EXPECT_EQ(verify(), SAR_OK);
        signature.back() ^= 1;
        EXPECT_EQ(verify(), SAR_RSADECERR);
        signature.pop_back();
        EXPECT_EQ(verify(), SAR_FAIL);
        EXPECT_EQ(
            SKF_RSAVerify(device, &signer, whole.data(), bits / 8 - 10, whole.data(), bits / 8),
            SAR_INVALIDPARAMERR);
        const Bytes exported = Fetch([&](BYTE *blob, ULONG *length) {
            return SKF_ExportPublicKey(container, 1, blob, length);
        });
        ASSERT_EQ(exported.size(), sizeof signer);
        EXPECT_EQ(memcmp(exported.data(), &signer, sizeof signer), 0);
    }
    RSAPUBLICKEYBLOB none{};
    EXPECT_EQ(SKF_GenRSAKeyPair(container, 1536, &none), SAR_INVALIDPARAMERR);
}

TEST_F(RsaTest, LongKeysFitEveryChip)
{
    for (const char *chip : {"HS08K", "BHZ-S03"}) {
        OlderKeyOptions options;
        options.chip = chip;
        SimulatedKey &other = keys.PlugIn(Older(options));
        const DEVHANDLE connected = Connect("770");
        const HCONTAINER there = MakeContainer(MakeOpenApplication(connected), "keys");
        RSAPUBLICKEYBLOB signer{};
        EXPECT_EQ(SKF_GenRSAKeyPair(there, 2048, &signer), SAR_OK) << chip;
        RSAPRIVATEKEYBLOB made = ToBlob(rsa::Generate(2048));
        EXPECT_EQ(SKF_ImportExtRSAKeyPair(there, 0, &made), SAR_OK) << chip;
        const Bytes text = {1, 2, 3};
        const RSAPUBLICKEYBLOB publicKey = PublicPart(made);
        const Bytes cipher = Fetch([&](BYTE *buffer, ULONG *length) {
            return SKF_ExtRSAPubKeyOperation(connected, &publicKey, text.data(), 3, buffer, length);
        });
        EXPECT_EQ(Fetch([&](BYTE *buffer, ULONG *length) {
                      return SKF_RSADecrypt(there, 0, cipher.data(), 256, buffer, length);
                  }),
                  text);
        SKF_DisConnectDev(connected);
        keys.Unplug(other);
    }
}

TEST_F(RsaTest, CallersKeysWorkOnBothSides)
{
    RSAPRIVATEKEYBLOB made{};
    ASSERT_EQ(SKF_GenExtRSAKey(device, 1024, &made), SAR_OK);
    ASSERT_EQ(SKF_ImportExtRSAKeyPair(container, 0, &made), SAR_OK);
    const RSAPUBLICKEYBLOB publicKey = PublicPart(made);
    const Bytes text = {1, 2, 3};
    const Bytes cipher = Fetch([&](BYTE *buffer, ULONG *length) {
        return SKF_ExtRSAPubKeyOperation(device, &publicKey, text.data(), 3, buffer, length);
    });
    const auto decrypt = [&](BYTE *buffer, ULONG *length) {
        return SKF_RSADecrypt(container, 0, cipher.data(), 128, buffer, length);
    };
    EXPECT_EQ(Fetch(decrypt), text);
    Bytes block(128);
    ULONG length = 0;
    EXPECT_EQ(SKF_ExtRSAPriKeyOperation(device, &made, cipher.data(), 128, block.data(), &length),
              SAR_OK);
    EXPECT_EQ(rsa::Unpad(block), text);
}

// Whatever a record leaves out or has wrong: the right result or none.
TEST_F(RsaTest, IncompletePrivateKeysGiveNothingWrong)
{
    const RSAPRIVATEKEYBLOB whole = ToBlob(rsa::Generate(1024));
    const Bytes input(128, 0x22);
    const auto run = [&](const RSAPRIVATEKEYBLOB &key, ULONG expected) {
        Bytes output(128);
        ULONG length = 0;
        EXPECT_EQ(
            SKF_ExtRSAPriKeyOperation(device, &key, input.data(), 128, output.data(), &length),
            expected);
        return output;
    };
    const Bytes right = run(whole, SAR_OK);
    RSAPRIVATEKEYBLOB withoutExponent = whole;
    Put(withoutExponent.PrivateExponent, {});
    EXPECT_EQ(run(withoutExponent, SAR_OK), right);
    RSAPRIVATEKEYBLOB withoutPrimes = whole;
    for (auto *part : {&withoutPrimes.Prime1, &withoutPrimes.Prime2, &withoutPrimes.Prime1Exponent,
                       &withoutPrimes.Prime2Exponent, &withoutPrimes.Coefficient})
        Put(*part, {});
    EXPECT_EQ(run(withoutPrimes, SAR_OK), right);
    Put(withoutPrimes.PrivateExponent, {});
    run(withoutPrimes, SAR_RSADECERR);
    RSAPRIVATEKEYBLOB mixed = whole;
    mixed.Prime1Exponent[100] ^= 1;
    EXPECT_EQ(run(mixed, SAR_OK), right);
    mixed.PrivateExponent[200] ^= 1;
    run(mixed, SAR_RSADECERR);
}

} // namespace
