#include "didu/testkit/crypto/sm2.h"

#include <gtest/gtest.h>

namespace
{

// GB/T 32918.5, identity "1234567812345678"
const Bytes kPrivate = FromHex("3945208F7B2144B13F36E38AC6D39F95889393692860B51A42FB81EF4DF7C5B8");
const Bytes kSecret = FromHex("59276E27D506861A16680F3AD9C02DCCEF3CC1FA3CDBE4CE6D54B80DEAC1BC21");

Bytes TextBytes(const std::string &text)
{
    return {text.begin(), text.end()};
}

} // namespace

TEST(Sm2, SignsAsPublished)
{
    const Bytes publicKey = sm2::PublicKey(kPrivate);
    Bytes message = sm2::IdentityDigest(TextBytes("1234567812345678"), publicKey);
    EXPECT_EQ(ToHex(message), "B2E14C5C79C6DF5B85F4FE7ED8DB7A262B9DA7E07CCB0EA9F4747B8CCDA8A4F3");
    Append(message, std::string("message digest"));
    const Bytes digest = sm2::Digest(message);

    RandomSource random;
    random.Queue(kSecret);
    Bytes signature = sm2::Sign(kPrivate, digest, random);
    EXPECT_EQ(ToHex(signature), "F5A03B0648D2C4630EEAC513E1BB81A15944DA3827D5B74143AC7EACEEE720B3"
                                "B1B6AA29DF212FD8763182BC0D421CA1BB9038FD1F7F42D4840B69C485BBC1AA");
    EXPECT_TRUE(sm2::Verify(publicKey, digest, signature));
    signature[40] ^= 1;
    EXPECT_FALSE(sm2::Verify(publicKey, digest, signature));
}

TEST(Sm2, EncryptsAsPublished)
{
    RandomSource random;
    random.Queue(kSecret);
    Bytes cipher = sm2::Encrypt(sm2::PublicKey(kPrivate), TextBytes("encryption standard"), random);
    EXPECT_EQ(ToHex(cipher).substr(0, 64),
              "04EBFC718E8D1798620432268E77FEB6415E2EDE0E073C0F4F640ECD2E149A73");
    EXPECT_EQ(ToHex(cipher).substr(128),
              "59983C18F809E262923C53AEC295D30383B54E39D609D160AFCB1908D0BD8766"
              "21886CA989CA9C7D58087307CA93092D651EFA");
    EXPECT_EQ(sm2::Decrypt(kPrivate, cipher), TextBytes("encryption standard"));
    cipher.back() ^= 1;
    EXPECT_EQ(sm2::Decrypt(kPrivate, cipher), std::nullopt);
}

TEST(Sm2, AgreesOnThePublishedKey)
{
    const Bytes identity = TextBytes("1234567812345678");
    const Bytes keys[2] = {
        FromHex("81EB26E941BB5AF16DF116495F90695272AE2CD63D6C4AE1678418BE48230029"),
        FromHex("785129917D45A9EA5437A59356B82338EAADDA6CEB199088F14AE10DEFA229B5")};
    const Bytes temporary[2] = {
        FromHex("D4DE15474DB74D06491C440D305E012400990F3E390C7E87153C12DB2EA60BB3"),
        FromHex("7E07124814B309489125EAED101113164EBF0F3458C5BD88335C1F9D596243D6")};
    sm2::Party parties[2];
    for (int i = 0; i < 2; ++i) {
        const Bytes publicKey = sm2::PublicKey(keys[i]);
        parties[i] = {sm2::IdentityDigest(identity, publicKey), publicKey,
                      sm2::PublicKey(temporary[i])};
    }
    for (int i = 0; i < 2; ++i)
        EXPECT_EQ(
            ToHex(sm2::AgreedKey(parties[i], keys[i], temporary[i], parties[1 - i], i == 0, 16)),
            "6C89347354DE2484C60B4AB1FDE4C6E5");
}
