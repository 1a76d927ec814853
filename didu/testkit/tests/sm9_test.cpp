#include "didu/testkit/crypto/sm9.h"

#include <gtest/gtest.h>

// The examples of GM/T 0044.5.

namespace
{

Bytes Text(const std::string &text)
{
    return {text.begin(), text.end()};
}

// Filled up with zeros at the front.
Bytes Number(const std::string &hex)
{
    return FromHex(std::string(64 - hex.size(), '0') + hex);
}

const Bytes kAlice = Text("Alice"), kBob = Text("Bob");

} // namespace

TEST(Sm9, SignsAsPublished)
{
    const Bytes master = Number("0130E78459D78545CB54C587E02CF480CE0B66340F319F348A1D5B1F2DC5F4");
    const Bytes publicKey = sm9::SigningMasterPublicKey(master);
    const Bytes key = sm9::UserKey(master, kAlice, sm9::Use::Sign);
    EXPECT_EQ(ToHex(key), "A5702F05CF1315305E2D6EB64B0DEB923DB1A0BCF0CAFF90523AC8754AA69820"
                          "78559A844411F9825C109F5EE3F52D720DD01785392A727BB1556952B2B013D3");
    RandomSource random;
    random.Queue(Number("033C8616B06704813203DFD00965022ED15975C662337AED648835DC4B1CBE"));
    const Bytes message = Text("Chinese IBS standard");
    Bytes signature = sm9::Sign(key, publicKey, message, random);
    EXPECT_EQ(ToHex(signature), "823C4B21E4BD2DFE1ED92C606653E996668563152FC33F55D7BFBB9BD9705ADB"
                                "73BF96923CE58B6AD0E13E9643A406D8EB98417C50EF1B29CEF9ADB48B6D598C"
                                "856712F1C2E0968AB7769F42A99586AED139D5B8B3E15891827CC2ACED9BAA05");
    EXPECT_TRUE(sm9::Verify(publicKey, kAlice, message, signature));
    EXPECT_FALSE(sm9::Verify(publicKey, kBob, message, signature));
    signature[5] ^= 1;
    EXPECT_FALSE(sm9::Verify(publicKey, kAlice, message, signature));
}

TEST(Sm9, EncryptsAsPublished)
{
    const Bytes master = Number("01EDEE3778F441F8DEA3D9FA0ACC4E07EE36C93F9A08618AF4AD85CEDE1C22");
    const Bytes publicKey = sm9::EncryptionMasterPublicKey(master);
    const Bytes key = sm9::UserKey(master, kBob, sm9::Use::Encrypt);
    RandomSource random;
    random.Queue(Number("74015F8489C01EF4270456F9E6475BFB602BDE7F33FD482AB4E3684A6722"));
    const sm9::Package package = sm9::Encapsulate(publicKey, kBob, 32, random);
    EXPECT_EQ(ToHex(package.point),
              "1EDEE2C3F465914491DE44CEFB2CB434AB02C308D9DC5E2067B4FED5AAAC8A0F"
              "1C9B4C435ECA35AB83BB734174C0F78FDE81A53374AFF3B3602BBC5E37BE9A4C");
    EXPECT_EQ(ToHex(package.key),
              "4FF5CF86D2AD40C8F4BAC98D76ABDBDE0C0E2F0A829D3F911EF5B2BCE0695480");
    EXPECT_EQ(sm9::Decapsulate(key, kBob, package.point, 32), package.key);

    random.Queue(Number("AAC0541779C8FC45E3E2CB25C12B5D2576B2129AE8BB5EE2CBE5EC9E785C"));
    Bytes cipher = sm9::Encrypt(publicKey, kBob, Text("Chinese IBE standard"), random);
    EXPECT_EQ(ToHex(cipher), "2445471164490618E1EE20528FF1D545B0F14C8BCAA44544F03DAB5DAC07D8FF"
                             "42FFCA97D57CDDC05EA405F2E586FEB3A6930715532B8000759F13059ED59AC0"
                             "BA672387BCD6DE5016A158A52BB2E7FC429197BCAB70B25AFEE37A2B9DB9F367"
                             "1B5F5B0E951489682F3E64E1378CDD5DA9513B1C");
    EXPECT_EQ(sm9::Decrypt(key, kBob, cipher), Text("Chinese IBE standard"));
    cipher.back() ^= 1;
    EXPECT_EQ(sm9::Decrypt(key, kBob, cipher), std::nullopt);
}

TEST(Sm9, AgreesOnThePublishedKey)
{
    const Bytes master = Number("02E65B0762D042F51F0D23542B13ED8CFA2E9A0E7206361E013A283905E31F");
    const Bytes publicKey = sm9::EncryptionMasterPublicKey(master);
    const Bytes secrets[] = {
        Number("5879DD1D51E175946F23B1B41E93BA31C584AE59A426EC1046A4D03B06C8"),
        Number("018B98C44BEF9F8537FB7D071B2C928B3BC65BD3D69E1EEE213564905634FE")};
    const sm9::Agreement agreement = {kAlice, kBob, sm9::TemporaryKey(publicKey, kBob, secrets[0]),
                                      sm9::TemporaryKey(publicKey, kAlice, secrets[1])};
    for (const bool begins : {true, false})
        EXPECT_EQ(
            ToHex(sm9::AgreedKey(agreement, begins, publicKey,
                                 sm9::UserKey(master, begins ? kAlice : kBob, sm9::Use::Agree),
                                 secrets[begins ? 0 : 1], 16)),
            "C5C13A8F59A97CDEAE64F16A2272A9E7");
}
