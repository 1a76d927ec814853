/*
 * Formats a blank simulated card and looks at what has become of it: its files, label, device key
 * and room for an application. Further tests interrupt the formatting at one command after
 * another, or ask for settings that must be refused. They run for two card versions and use
 * Format, which turns exceptions into result codes that can be compared.
 */
#include "didu/legacy/skf/card/format.h"

#include "didu/legacy/skf/card/device_commands.h"
#include "didu/legacy/skf/card/directory_commands.h"
#include "didu/legacy/skf/card/tests/card_test.h"
#include "didu/testkit/crypto/ciphers.h"

namespace
{

// With the versions of the card that take keys in the clear, and enciphered.
class FormatTest : public CardTest, public testing::WithParamInterface<int>
{
protected:
    // Static, because it is called for the base class before this object is built. GetParam is
    // static too, and has its value by then.
    static OlderKeyOptions Blank()
    {
        OlderKeyOptions options;
        options.cardVersion = GetParam();
        options.formatted = false;
        return options;
    }
    FormatTest() : CardTest(Blank()) {}

    uint32_t Format(const ZNCRYPT_FORMAT_INFO &info)
    {
        return CardResultOf([&] { ZNCryptFormatDev(token, info); });
    }

    Token token{FirstKey()};
    // Accepted as it stands. The test of unsound wishes spoils one field in each copy of it.
    const ZNCRYPT_FORMAT_INFO sound = {
        1, ZNCRYPT_FORMAT_INFO::WithOfficer, "officer", 5, "user", 3, 4, 2};
};

TEST_P(FormatTest, BlankKeysBecomeUsable)
{
    // A blank card has no master file, and asking for it gives an empty result rather than an
    // exception.
    EXPECT_FALSE(ZNCryptGetFileAttr(token, CardEntry::MasterFile, kMasterFile));
    ASSERT_EQ(Format(sound), kCardDone);
    const auto master = ZNCryptGetFileAttr(token, CardEntry::MasterFile, kMasterFile);
    ASSERT_TRUE(master);
    EXPECT_EQ(master->type, 0x38);
    EXPECT_EQ(master->writeRight, 0xFF);
    EXPECT_EQ(master->deleteRight, 0x57);
    EXPECT_EQ(ZNCryptGetLabel(token), "MY_TOKEN");
    const auto common = ZNCryptGetFileAttr(token, CardEntry::File, 0x4F01);
    ASSERT_TRUE(common);
    EXPECT_EQ(common->size, 1096u);

    // The challenge must come from the card just before the proof, which is that challenge
    // enciphered with the device key. Its 16 bytes are one SM4 block, so ECB needs no vector.
    Bytes challenge(16);
    ZNCryptGenRandom(token, challenge.data(), challenge.size());
    const std::string deviceKey = "7390215473902154";
    const Bytes proof =
        ciphers::Encrypt("SM4-ECB", {deviceKey.begin(), deviceKey.end()}, {}, challenge);
    EXPECT_NO_THROW(ZNCryptKeyExternAuth(token, View(proof)));
    MakeApplication(token);

    // Counted afresh, to show that the second formatting is refused before it sends any 0xE000.
    key.ResetCounts();
    EXPECT_EQ(Format(sound), kCardFormattedBefore);
    EXPECT_EQ(key.Count(0xE000), 0);
}

TEST_P(FormatTest, EveryFailureCanBeRepeated)
{
    int failures = 0;
    for (int command = 0; command < 40; ++command) {
        // Two rounds share each position and differ in the kind of fault: rounds 6 and 7 both use
        // 3, first with a status and then with a lost answer.
        key.Plan({command % 2 ? KeyFault::LoseAnswer : KeyFault::Status, KeyFault::kAnyCommand,
                  0x6581, command / 2});
        const uint32_t result = Format(sound);
        key.ForgetFaults();
        // The card still has what the failed round before left on it. That must not be taken for a
        // finished format, or the key could never be completed.
        EXPECT_NE(result, kCardFormattedBefore) << command;
        failures += result != kCardDone;
        // After a success the card is first shown to be usable and then emptied, so that the next
        // round starts from a blank one again.
        if (result == kCardDone) {
            MakeApplication(token);
            ZNCryptDelApp(token, "tried");
            ZNCryptDeleteDir(token, kMasterFile);
        }
    }
    // Guards the test itself: if the faults hardly ever struck during formatting, the loop would
    // prove nothing.
    EXPECT_GT(failures, 16);
}

TEST_P(FormatTest, UnsoundWishesLeaveTheKeyBlank)
{
    // One copy for each wish, so that every refusal has a single cause.
    std::vector<ZNCRYPT_FORMAT_INFO> all(9, sound);
    all[0].ulType = 2;
    all[1].ulPinMode = 3;
    all[2].pszSOPin = nullptr;
    all[3].ulSOPinTrials = 16;
    all[4].pszUserPin = nullptr;
    all[5].ulUserPinTrials = 0;
    all[6].ulPinMode = ZNCRYPT_FORMAT_INFO::UserOnly; // who can't erase by an officer's right
    all[7].ulEraseDevRight = 0;
    all[8].ulCreateFileRightUnderRootDir = 3;
    for (size_t i = 0; i < all.size(); ++i)
        EXPECT_EQ(Format(all[i]), kCardInvalidArgument) << i;
    // The refusals must come before the first 0xE000, so the card is still blank after all nine.
    EXPECT_EQ(key.Count(0xE000), 0);
}

INSTANTIATE_TEST_SUITE_P(Versions, FormatTest, testing::Values(34, 35));

} // namespace
