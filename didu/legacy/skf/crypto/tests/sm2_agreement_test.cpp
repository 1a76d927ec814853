#include "didu/legacy/skf/core/result_codes.h"
#include "didu/legacy/skf/crypto/sm2.h"
#include "didu/testkit/bytes.h"

#include <gtest/gtest.h>

namespace
{

SecretBytes Hex(const std::string &digits)
{
    const Bytes bytes = FromHex(digits);
    return {bytes.begin(), bytes.end()};
}

std::string ToText(const SecretBytes &bytes)
{
    return ToHex({bytes.begin(), bytes.end()});
}

template <typename Work>
ULONG CodeOf(Work work)
{
    try {
        work();
        return SAR_OK;
    } catch (const Failure &failure) {
        return failure.code;
    }
}

struct Party
{
    explicit Party(Sm2KeyPair own, Sm2KeyPair temporaryPair)
        : pair(std::move(own)),
          temporary(std::move(temporaryPair)),
          value(tcm_get_usrinfo_value(g_defaultIdentity, pair.publicKey))
    {
    }
    Party(const char *privateKey, const char *temporaryKey)
        : Party(Pair(privateKey), Pair(temporaryKey))
    {
    }
    static Sm2KeyPair Pair(const char *privateKey)
    {
        return {Hex(privateKey), tcm_ecc_point_from_privatekey(Hex(privateKey))};
    }
    Sm2AgreedKey AgreeWith(const Party &peer, bool begins) const
    {
        return tcm_ecc_exchange({begins, pair.privateKey, temporary.privateKey, temporary.publicKey,
                                 peer.pair.publicKey, peer.temporary.publicKey, value, peer.value});
    }

    const Sm2KeyPair pair;
    Sm2KeyPair temporary;
    const SecretBytes value;
};

TEST(Sm2AgreementTest, IsAsPublished)
{
    const Party a("81EB26E941BB5AF16DF116495F90695272AE2CD63D6C4AE1678418BE48230029",
                  "D4DE15474DB74D06491C440D305E012400990F3E390C7E87153C12DB2EA60BB3");
    const Party b("785129917D45A9EA5437A59356B82338EAADDA6CEB199088F14AE10DEFA229B5",
                  "7E07124814B309489125EAED101113164EBF0F3458C5BD88335C1F9D596243D6");
    for (const Sm2AgreedKey &agreed : {a.AgreeWith(b, true), b.AgreeWith(a, false)}) {
        EXPECT_EQ(ToText(agreed.key), "6C89347354DE2484C60B4AB1FDE4C6E5");
        EXPECT_EQ(ToText(agreed.respondersProof),
                  "D3A0FE15DEE185CEAE907A6B595CC32A266ED7B3367E9983A896DC32FA20F8EB");
        EXPECT_EQ(ToText(agreed.beginnersProof),
                  "18C7894B3816DF16CF07B05C5EC0BEF5D655D58F779CC1B400A4F3884644DB88");
    }
}

TEST(Sm2AgreementTest, NewKeysAgreeAndFit)
{
    for (int i = 0; i < 100; ++i) { // some have numbers that begin with zeros
        const Party a(tcm_ecc_genkey(), tcm_ecc_genkey()), b(tcm_ecc_genkey(), tcm_ecc_genkey());
        EXPECT_EQ(a.pair.privateKey.size(), 32u);
        EXPECT_TRUE(tcm_ecc_is_key_match(a.pair.privateKey, a.pair.publicKey));
        EXPECT_FALSE(tcm_ecc_is_key_match(a.pair.privateKey, b.pair.publicKey));
        const Sm2AgreedKey one = a.AgreeWith(b, true), other = b.AgreeWith(a, false);
        EXPECT_EQ(one.key, other.key);
        EXPECT_EQ(one.beginnersProof, other.beginnersProof);
    }
    const Party a(tcm_ecc_genkey(), tcm_ecc_genkey());
    Party wrong(tcm_ecc_genkey(), tcm_ecc_genkey());
    wrong.temporary.publicKey[40] ^= 1;
    EXPECT_EQ(CodeOf([&] { a.AgreeWith(wrong, true); }), SAR_UNKNOWNERR);
}

TEST(Sm2PointTest, TakesEveryForm)
{
    const SecretBytes point = tcm_ecc_genkey().publicKey;
    const uint8_t isOdd = point[64] & 1;
    const auto form = [&](unsigned first, size_t length) {
        SecretBytes string(point.begin(), point.begin() + long(length));
        string[0] = uint8_t(first);
        return string;
    };
    for (const SecretBytes &string : {point, form(6u | isOdd, 65), form(2u | isOdd, 33)}) {
        EXPECT_EQ(tcm_ecc_point_to_uncompressed(string), point);
        const SecretBytes cipher = tcm_ecc_encrypt(point, string);
        EXPECT_EQ(cipher.size(), 65u + 97u);
    }
    for (const SecretBytes &string :
         {form(5, 65), form(7u ^ isOdd, 65), form(4, 64), form(2, 65), form(0, 1), SecretBytes()}) {
        EXPECT_FALSE(tcm_ecc_is_point_valid(string));
        EXPECT_EQ(CodeOf([&] { tcm_ecc_encrypt(point, string); }), SAR_INVALIDPARAMERR);
    }
    EXPECT_EQ(CodeOf([&] { tcm_ecc_encrypt(point, SecretBytes(65, 4)); }), SAR_UNKNOWNERR);
}

TEST(Sm2PointTest, CiphersTellWhatIsWrong)
{
    const Sm2KeyPair pair = tcm_ecc_genkey();
    const SecretBytes cipher = tcm_ecc_encrypt(SecretBytes(1, 'x'), pair.publicKey);
    const std::pair<size_t, ULONG> changes[] = {
        {0, SAR_INVALIDPARAMERR}, {40, SAR_UNKNOWNERR}, {65, SAR_INDATAERR}, {97, SAR_INDATAERR}};
    for (const auto &[at, code] : changes) {
        SecretBytes changed = cipher;
        changed[at] ^= 1;
        EXPECT_EQ(CodeOf([&] { tcm_ecc_decrypt(changed, pair.privateKey); }), code) << at;
    }
    EXPECT_EQ(CodeOf([&] { tcm_ecc_decrypt(ByteView(cipher).First(97), pair.privateKey); }),
              SAR_INVALIDPARAMERR);
}

} // namespace
