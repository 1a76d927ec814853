#include "didu/skf/tests/key_test.h"
#include "didu/skf/tests/other_program.h"

#include <cstring>

// Several programs use one key.

namespace
{

class Sharing : public KeyTest
{
public:
    using KeyTest::Connect;
    using KeyTest::kFirstPin;
    using KeyTest::kSecondPin;
    using KeyTest::LogIn;
    using KeyTest::Open;
    using KeyTest::OpenContainer;
    using KeyTest::Sign;
};

// Tries to sign in the application without knowing its PIN; answers 0 when it is told to log in.
const ProgramForTests kThief("thief", [](const std::string &application) {
    const HCONTAINER container =
        Sharing::OpenContainer(Sharing::Open(Sharing::Connect(), application.c_str()), "signer");
    return Sharing::Sign(container) == SAR_USER_NOT_LOGGED_IN ? 0 : 1;
});

const ProgramForTests kSecondUser("second user", [](const std::string &) {
    const HAPPLICATION application = Sharing::Open(Sharing::Connect(), "Second");
    if (Sharing::LogIn(application, Sharing::kSecondPin) != 0)
        return 1;
    return Sharing::Sign(Sharing::OpenContainer(application, "signer")) == 0 ? 0 : 2;
});

const ProgramForTests kPinChanger("pin changer", [](const std::string &pin) {
    const HAPPLICATION application = Sharing::Open(Sharing::Connect(), "First");
    ULONG tries = 0;
    return static_cast<int>(
        SKF_ChangePIN(application, USER_TYPE, Sharing::kFirstPin, pin.c_str(), &tries));
});

// Tells answers apart by what only its own questions can bring.
const ProgramForTests kAsker("asker", [](const std::string &times) {
    const DEVHANDLE device = Sharing::Connect();
    DEVINFO first, info;
    if (SKF_GetDevInfo(device, &first) != 0)
        return 1;
    for (int i = 0; i < std::stoi(times); ++i) {
        BYTE random[20] = {};
        if (SKF_GenRandom(device, random, 1 + i % sizeof random) != 0)
            return 2;
        if (SKF_GetDevInfo(device, &info) != 0 || memcmp(&info, &first, sizeof info) != 0)
            return 3;
    }
    return 0;
});

const ProgramForTests kConnector("connector", [](const std::string &) {
    while (true)
        if (SKF_DisConnectDev(Sharing::Connect()) != 0)
            return 1;
});

} // namespace

TEST_F(Sharing, NeverGivesTheAnswerOfAnotherProgram)
{
    OtherProgram connector("connector");
    OtherProgram one("asker", "300"), two("asker", "300");
    EXPECT_EQ(one.Result(), 0);
    EXPECT_EQ(two.Result(), 0);
}

TEST_F(Sharing, KeepsEachLoginToItsProgram)
{
    const HAPPLICATION first = Open(Connect(), "First");
    ASSERT_EQ(LogIn(first, kFirstPin), 0u);
    const HCONTAINER signer = OpenContainer(first, "signer");
    EXPECT_EQ(OtherProgram("thief", "First").Result(), 0);
    EXPECT_EQ(Sign(signer), 0u);
    EXPECT_EQ(OtherProgram("second user").Result(), 0);
    EXPECT_EQ(Sign(signer), 0u);
}

TEST_F(Sharing, TriesAChangedPinOnceAtMost)
{
    const HAPPLICATION first = Open(Connect(), "First");
    ASSERT_EQ(LogIn(first, kFirstPin), 0u);
    const HCONTAINER signer = OpenContainer(first, "signer");
    ASSERT_EQ(OtherProgram("pin changer", "changed1").Result(), 0);
    for (int i = 0; i < 5; ++i)
        EXPECT_EQ(Sign(signer), ULONG{SAR_USER_NOT_LOGGED_IN});
    ULONG most = 0, left = 0;
    EXPECT_EQ(SKF_GetPINInfo(first, USER_TYPE, &most, &left, nullptr), 0u);
    EXPECT_EQ(left, most - 1);
    EXPECT_EQ(LogIn(first, "changed1"), 0u);
    EXPECT_EQ(Sign(signer), 0u);
}
