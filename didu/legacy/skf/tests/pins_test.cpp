#include "didu/legacy/skf/tests/older_skf_test.h"

namespace
{

class PinTest : public OlderSkfTest, public testing::WithParamInterface<int>
{
protected:
    static OlderKeyOptions OfVersion(int version)
    {
        OlderKeyOptions options;
        options.cardVersion = version;
        return options;
    }
    PinTest() : OlderSkfTest(OfVersion(GetParam())) {}

    void SetUp() override
    {
        OlderSkfTest::SetUp();
        application = MakeApplication(device);
    }

    ULONG Change(const std::string &from, const std::string &to, ULONG type = USER_TYPE)
    {
        return SKF_ChangePIN(application, type, from.c_str(), to.c_str(), &tries);
    }
    ULONG Unblock(const char *administratorPin, const std::string &to)
    {
        return SKF_UnblockPIN(application, administratorPin, to.c_str(), &tries);
    }

    HAPPLICATION application = nullptr;
    ULONG tries = 99;
};

TEST_P(PinTest, WrongOnesCountDownToTheLock)
{
    EXPECT_EQ(LogIn(application, "wrong-pin", USER_TYPE, &tries), SAR_PIN_INCORRECT);
    EXPECT_EQ(tries, 2u);
    EXPECT_EQ(LogIn(application, kUserPin, USER_TYPE, &tries), SAR_OK);
    EXPECT_EQ(tries, 3u);
    EXPECT_EQ(Change("wrong-pin", "new-pin-1"), SAR_PIN_INCORRECT);
    EXPECT_EQ(LogIn(application, "wrong-pin"), SAR_PIN_INCORRECT);
    EXPECT_EQ(LogIn(application, "wrong-pin", USER_TYPE, &tries), SAR_PIN_LOCKED);
    EXPECT_EQ(tries, 0u);
    EXPECT_EQ(LogIn(application, kUserPin), SAR_PIN_LOCKED);

    EXPECT_EQ(Unblock("wrong-pin", "new-pin-1"), SAR_PIN_INCORRECT);
    EXPECT_EQ(LogIn(application, kUserPin), SAR_PIN_LOCKED);
    EXPECT_EQ(Unblock(kAdministratorPin, "new-pin-1"), SAR_OK);
    EXPECT_EQ(tries, 3u);
    EXPECT_EQ(LogIn(application, kUserPin), SAR_PIN_INCORRECT);
    EXPECT_EQ(LogIn(application, "new-pin-1"), SAR_OK);
}

TEST_P(PinTest, ChangesToEveryLength)
{
    std::string current = kUserPin;
    for (const size_t length : {6, 15, 16, 17, 31, 32}) {
        const std::string next(length, static_cast<char>('A' + length % 20));
        EXPECT_EQ(Change(current, next), SAR_OK) << length;
        EXPECT_EQ(LogIn(application, current.c_str()), SAR_PIN_INCORRECT) << length;
        EXPECT_EQ(LogIn(application, next.c_str()), SAR_OK) << length;
        current = next;
    }
    EXPECT_EQ(Change(current, std::string(33, 'x')), SAR_PIN_LEN_RANGE);
    EXPECT_EQ(Change(std::string(33, 'x'), "new-pin-1"), SAR_PIN_LEN_RANGE);
    EXPECT_EQ(Unblock(kAdministratorPin, std::string(33, 'x')), SAR_PIN_LEN_RANGE);
    EXPECT_EQ(Change(current, ""), SAR_INVALIDPARAMERR);
    EXPECT_EQ(LogIn(application, current.c_str()), SAR_OK);
    EXPECT_EQ(Change(kAdministratorPin, "another-admin", ADMIN_TYPE), SAR_OK);
    EXPECT_EQ(LogIn(application, "another-admin", ADMIN_TYPE), SAR_OK);
    EXPECT_EQ(LogIn(application, current.c_str(), 2), SAR_INVALIDPARAMERR);
}

TEST_P(PinTest, TellsTriesAndWhetherItWasEverChanged)
{
    ULONG most = 0, left = 0;
    BOOL isDefault = 7;
    LogIn(application, "wrong-pin");
    ASSERT_EQ(SKF_GetPINInfo(application, USER_TYPE, &most, &left, &isDefault), SAR_OK);
    EXPECT_EQ(most, 3u);
    EXPECT_EQ(left, 2u);
    EXPECT_EQ(isDefault, 1);
    ASSERT_EQ(Change(kUserPin, "new-pin-1"), SAR_OK);
    ASSERT_EQ(SKF_GetPINInfo(application, USER_TYPE, &most, &left, &isDefault), SAR_OK);
    EXPECT_EQ(isDefault, 0);
    ASSERT_EQ(SKF_GetPINInfo(application, ADMIN_TYPE, &most, &left, &isDefault), SAR_OK);
    EXPECT_EQ(most, 5u);
    EXPECT_EQ(left, 5u);
    EXPECT_EQ(SKF_LoginSA(application, 1, kUserPin, &tries, 0), SAR_NOTSUPPORTYETERR);
}

INSTANTIATE_TEST_SUITE_P(CardVersions, PinTest, testing::Values(34, 35));

// Without the secrets there is no way to prove anything, and no try is lost.
TEST_F(OlderSkfTest, PinsNeedTheSharedSecrets)
{
    const HAPPLICATION application = MakeApplication(device);
    const std::string settings = getenv("DIDU_LEGACYKEY_SETTINGS");
    setenv("DIDU_LEGACYKEY_SETTINGS", "/nowhere", 1);
    EXPECT_EQ(LogIn(application), SAR_NOTSUPPORTYETERR);
    setenv("DIDU_LEGACYKEY_SETTINGS", settings.c_str(), 1);
    ULONG tries = 0;
    EXPECT_EQ(LogIn(application, kUserPin, USER_TYPE, &tries), SAR_OK);
}

} // namespace
