#include "didu/legacy/skf/tests/container_test.h"
#include "didu/testkit/log_end.h"

#include <algorithm>
#include <sys/stat.h>

namespace
{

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
    const std::string logs = ReadLogEnd("/tmp/skflog.txt") + ReadLogEnd("/tmp/DIduLog.txt");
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

TEST_F(ContainerTest, LogsHaveNoKeysAndNoTexts)
{
    const std::string sessionKey = Content(16, 7), text = Content(64, 8);
    const Bytes secret = FromHex(kPublishedPrivate);
    const ECCPUBLICKEYBLOB publicKey = Published();
    const ECCPRIVATEKEYBLOB privateKey = PrivateKey(secret);
    ASSERT_EQ(SKF_ImportExtECCKeyPair(container, 0, &publicKey, &privateKey), SAR_OK);
    HANDLE with = nullptr;
    ASSERT_EQ(SKF_SetSymmKey(device, Data(sessionKey), SGD_SM1_ECB, &with), SAR_OK);
    ASSERT_EQ(SKF_EncryptInit(with, {}), SAR_OK);
    Bytes cipher(sizeof(ECCCIPHERBLOB) + text.size());
    ULONG length = 64;
    ASSERT_EQ(SKF_Encrypt(with, Data(text), 64, cipher.data(), &length), SAR_OK);
    auto *record = reinterpret_cast<ECCCIPHERBLOB *>(cipher.data());
    ASSERT_EQ(SKF_ExtECCEncrypt(device, &publicKey, Data(text), 64, record), SAR_OK);
    ASSERT_EQ(SKF_ECCDecrypt(container, 0, record, cipher.data(), &length), SAR_OK);

    std::string logs = ReadLogEnd("/tmp/skflog.txt") + ReadLogEnd("/tmp/DIduLog.txt");
    EXPECT_EQ(logs.find("+ SKF_ECCDecrypt : start") != std::string::npos, g_librarySet.hasTrace);
    std::transform(logs.begin(), logs.end(), logs.begin(), tolower);
    for (const std::string &hidden : {sessionKey, text, std::string(secret.begin(), secret.end())})
        for (size_t at = 0; at + 8 <= hidden.size(); at += 8)
            EXPECT_EQ(logs.find(InHex(hidden.substr(at, 8))), std::string::npos) << at;
}

} // namespace
