#include "didu/legacy/skf/card/pin_commands.h"

#include "didu/legacy/skf/card/device_commands.h"
#include "didu/legacy/skf/card/directory_commands.h"
#include "didu/legacy/skf/card/tests/card_test.h"

namespace
{

class CardPins : public CardTest
{
protected:
    void SetUp() override { MakeApplication(token); }
    uint32_t LogIn(const char *pin)
    {
        return CardResultOf([&] { ZNCryptVerifyPinEx(token, token.UserPin(), pin, left); });
    }

    Token token{FirstKey()};
    unsigned left = 9;
};

TEST_F(CardPins, InTheClearTheyCountDown)
{
    EXPECT_EQ(LogIn("wrong-pin"), kCardPinIncorrect);
    EXPECT_EQ(left, 2u);
    EXPECT_EQ(LogIn(kUserPin), kCardDone);
    EXPECT_EQ(LogIn(""), kCardPinLength);
    EXPECT_EQ(LogIn(nullptr), kCardInvalidArgument);
    EXPECT_NO_THROW(ZNCryptChangePinEx(token, token.UserPin(), kUserPin, "another", left));
    EXPECT_EQ(LogIn(kUserPin), kCardPinIncorrect);
    EXPECT_EQ(LogIn("another"), kCardDone);
}

// Each application has a user PIN of its own.
TEST_F(CardPins, UnlockingHelpsTheCurrentApplication)
{
    token.SetAppInfo(0x9200, 0x0403);
    ZNCryptCreateApp(token, "second", {kAdministratorPin, 5, 0x50}, {kUserPin, 3, 2}, 0);
    while (LogIn("wrong-pin") == kCardPinIncorrect) {
    }
    ZNCryptVerifyEncryptedPin(token, PinType::Administrator, kAdministratorPin, left);
    ZNCryptUnlockUserPin(token, "new-pin");
    EXPECT_EQ(ZNCryptGetPinTrials(token, token.UserPin()).left, 3u);
    EXPECT_EQ(LogIn("new-pin"), kCardDone);
    token.SetAppInfo(0x9100, 0x0201);
    EXPECT_EQ(LogIn(kUserPin), kCardDone);
}

TEST_F(CardPins, FilesOfTheCardAreKeptApart)
{
    const auto make = [&](void (*create)(const Token &, const CardFile &), uint16_t id) {
        return CardResultOf([&] { create(token, {id, CardFileType::KeyRecords, 8, 0, 0, 0}); });
    };
    EXPECT_EQ(make(ZNCryptCreateFile, 0xF000), kCardInvalidArgument);
    EXPECT_EQ(make(ZNCryptCreateFile, 0), kCardInvalidArgument);
    EXPECT_EQ(make(IN_CreateFile, 0xEFFF), kCardInvalidArgument);
    EXPECT_EQ(make(IN_CreateFile, 0xF000), kCardDone);
}

TEST_F(CardPins, DirectoriesComeAndGo)
{
    constexpr uint16_t kNumber = 0x9400;
    ZNCryptCreateDir(token, {kNumber, CardDirectory::Application, 1, 2, "extra"});
    EXPECT_NO_THROW(SelectDirectory(token, kNumber));
    const auto attributes = ZNCryptGetFileAttr(token, CardEntry::Directory, kNumber);
    ASSERT_TRUE(attributes);
    EXPECT_EQ(attributes->writeRight, 0x55);
    EXPECT_EQ(attributes->deleteRight, 0x57);
    ZNCryptDeleteDir(token, kNumber);
    EXPECT_FALSE(ZNCryptGetFileAttr(token, CardEntry::Directory, kNumber));
    EXPECT_NO_THROW(ZNCryptOpenApp(token, "tried"));
    EXPECT_EQ(CardResultOf([&] { ZNCryptOpenApp(token, "other"); }), kCardNoFile);
}

TEST_F(CardPins, ListTellsTheSerialNumbersOfVendors)
{
    OlderKeyOptions options;
    options.customSerial = std::string(24, 'S');
    keys.PlugIn(Older(options));
    EXPECT_EQ(ZNCryptListDevs().size(), 2u);
    EXPECT_EQ(ListDevs_Linux().size(), 2u);
    const std::vector<DEV_NAME_AND_SN> table = ZNCryptGetCustomSN();
    ASSERT_EQ(table.size(), 2u);
    EXPECT_EQ(table[0].szDevName, "DUDAZI  MSCA01");
    EXPECT_EQ(table[0].szCustomSN, "");
    EXPECT_EQ(table[1].szCustomSN, options.customSerial);
    EXPECT_EQ(ZNCryptSDKVersion(), "2.0.2.0");
}

} // namespace
