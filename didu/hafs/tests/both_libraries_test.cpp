#include "didu/hafs/hafs.h"
#include "didu/skf/tests/key_test.h"

#include <algorithm>
#include <array>
#include <gmock/gmock.h>

// One program works with the applications and with the hidden area of a key.

namespace
{

class BothLibraries : public KeyTest
{
protected:
    void TearDown() override
    {
        for (int i = 0; i < 4; ++i)
            HAFS_DisconnectDev(i);
        KeyTest::TearDown();
    }

    void ConnectApplications() { signer = OpenContainer(Open(Connect(), "First"), "signer"); }
    void LogInToApplication() { EXPECT_EQ(LogIn(Open(Connect(), "First"), kFirstPin), 0u); }
    void ConnectHiddenArea(const char *name) { EXPECT_EQ(HAFS_ConnectDev(name, &area), 0u); }
    void LogInToHiddenArea() { EXPECT_EQ(HAFS_VerifyPIN(area, u"12345678", nullptr), 0u); }
    unsigned long MakeFolder()
    {
        const unsigned long result = HAFS_CreateDir(area, u"folder");
        return result == HAFS_FILE_EXISTS ? HAFS_SUCCESS : result;
    }

    HCONTAINER signer = nullptr;
    int area = -1;
};

} // namespace

TEST_F(BothLibraries, AskForTheirPinsOnceMoreAfterTheKeyWasOut)
{
    enum Step
    {
        UseOldConnection,
        ConnectToApplications,
        LogInThere,
        ConnectToHiddenArea,
        LogInHere
    };
    std::array<int, 5> order = {0, 1, 2, 3, 4};
    const auto isBefore = [&](Step one, Step other) {
        return std::find(order.begin(), order.end(), one) <
               std::find(order.begin(), order.end(), other);
    };
    do {
        if (!isBefore(ConnectToApplications, LogInThere) ||
            !isBefore(ConnectToHiddenArea, LogInHere))
            continue;
        SCOPED_TRACE(testing::PrintToString(order));
        ConnectApplications();
        LogInToApplication();
        ConnectHiddenArea("before");
        LogInToHiddenArea();
        ASSERT_EQ(Sign(signer), 0u);
        ASSERT_EQ(MakeFolder(), HAFS_SUCCESS);
        const HCONTAINER old = signer;
        keys.Replug(key);
        for (const int step : order)
            switch (step) {
            case UseOldConnection:
                EXPECT_NE(Sign(old), 0u);
                break;
            case ConnectToApplications:
                ConnectApplications();
                EXPECT_EQ(Sign(signer), ULONG{SAR_USER_NOT_LOGGED_IN});
                break;
            case LogInThere:
                LogInToApplication();
                break;
            case ConnectToHiddenArea:
                ConnectHiddenArea("after");
                EXPECT_EQ(MakeFolder(), HAFS_PIN_NOT_VERIFIED);
                break;
            case LogInHere:
                LogInToHiddenArea();
                break;
            }
        EXPECT_EQ(Sign(signer), 0u);
        EXPECT_EQ(MakeFolder(), HAFS_SUCCESS);
    } while (std::next_permutation(order.begin(), order.end()) && !HasFailure());
}
