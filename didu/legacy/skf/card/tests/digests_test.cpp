/*
 * Compares digests from the card with those of a separate implementation, both in one call and
 * through a session. It also checks that a digest which fails halfway gives its session back.
 */
#include "didu/legacy/skf/card/digest_commands.h"

#include "didu/legacy/skf/card/tests/card_test.h"
#include "didu/testkit/crypto/ciphers.h"

namespace
{

class CardDigests : public CardTest
{
protected:
    Token token{FirstKey()};
};

TEST_F(CardDigests, EqualOthersInAllPieces)
{
    const std::pair<TokenDigest, const char *> algorithms[] = {{kTokenSha1, "SHA1"},
                                                               {kTokenSha256, "SHA256"},
                                                               {kTokenSm3, "SM3"},
                                                               {kTokenSha512, "SHA512"}};
    for (const auto &[algorithm, name] : algorithms)
        for (const size_t length : {0, 1, 2000, 2001, 4000, 6001}) {
            const Bytes content = Content(length), expected = ciphers::Digest(name, content);
            EXPECT_EQ(Plain(ZNCryptDigest(token, algorithm, View(content))), expected)
                << name << " " << length;
            // The text is cut in the middle, so lengths 0 and 1 also try a session that begins
            // with an empty piece.
            const uint8_t session =
                ZNCryptDigestInit(token, algorithm, View(content).First(length / 2));
            ZNCryptDigestUpdate(token, session, View(content).From(length / 2));
            // Asking for the value must leave the session as it was, since ZNCryptDigestFinal has
            // to give the same result afterwards.
            EXPECT_EQ(Plain(HWDigestGetValue(token, session)), expected) << name << " " << length;
            EXPECT_EQ(Plain(ZNCryptDigestFinal(token, session)), expected) << name << " " << length;
        }
}

// There is room for eight.
TEST_F(CardDigests, FailuresLeaveNoSessionOpen)
{
    const Bytes content = Content(7000);
    // Twenty failures are more than twice the room there is, so sessions left open would use it up
    // before the last call, which must succeed.
    for (int i = 0; i < 20; ++i) {
        key.Plan({KeyFault::Status, 0x6102, 0x6581, i % 2});
        EXPECT_ANY_THROW(ZNCryptDigest(token, kTokenSm3, View(content))) << i;
        key.ForgetFaults();
    }
    EXPECT_NO_THROW(ZNCryptDigest(token, kTokenSm3, View(content)));
}

} // namespace
