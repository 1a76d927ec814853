#include "didu/legacy/skf/tests/older_skf_test.h"

#include <fstream>
#include <iterator>
#include <sys/stat.h>

namespace
{

std::string ContentOf(const char *path)
{
    std::ifstream file(path);
    return {std::istreambuf_iterator<char>(file), {}};
}

std::string InHex(const std::string &text)
{
    std::string hex;
    for (const char character : text) {
        char digits[3];
        snprintf(digits, sizeof digits, "%02x", static_cast<unsigned char>(character));
        hex += digits;
    }
    return hex;
}

TEST_F(OlderSkfTest, LogsTellWhatWasDoneButNoSecrets)
{
    const std::string pin = "first-pin", newPin = "other-pin", text = "only for me";
    HAPPLICATION application = nullptr;
    ULONG tries = 0;
    ASSERT_EQ(SKF_CreateApplication(device, "traced", pin.c_str(), 3, pin.c_str(), 3,
                                    SECURE_USER_ACCOUNT, &application),
              SAR_OK);
    ASSERT_EQ(SKF_ChangePIN(application, USER_TYPE, pin.c_str(), newPin.c_str(), &tries), SAR_OK);
    ASSERT_EQ(SKF_UnblockPIN(application, pin.c_str(), pin.c_str(), &tries), SAR_OK);
    ASSERT_EQ(LogIn(application, pin.c_str()), SAR_OK);
    ASSERT_EQ(SKF_CreateFile(application, "file", 20, 255, 16), SAR_OK);
    ASSERT_EQ(SKF_WriteFile(application, "file", 0, Data(text), static_cast<ULONG>(text.size())),
              SAR_OK);
    std::string read(text.size(), '?');
    ASSERT_EQ(
        SKF_ReadFile(application, "file", 0, static_cast<ULONG>(text.size()), Data(read), &tries),
        SAR_OK);
    const std::string logs = ContentOf("/tmp/skflog.txt") + ContentOf("/tmp/DIduLog.txt");
    for (const std::string &secret : {pin, newPin, text}) {
        EXPECT_EQ(logs.find(secret), std::string::npos) << secret;
        EXPECT_EQ(logs.find(InHex(secret).substr(0, 12)), std::string::npos) << secret;
    }
    struct stat status;
    if (g_librarySet.hasTrace) {
        EXPECT_NE(logs.find("+ SKF_ChangePIN : start(hard)"), std::string::npos);
        EXPECT_NE(logs.find("...........szAppName: traced"), std::string::npos);
        ASSERT_EQ(stat("/tmp/skflog.txt", &status), 0);
        EXPECT_EQ(status.st_mode & 0777, 0600u);
    } else {
        EXPECT_EQ(logs.find("SKF_ChangePIN"), std::string::npos);
    }
}

} // namespace
