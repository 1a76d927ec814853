#include "didu/legacy/skf/tests/older_skf_test.h"
#include "didu/testkit/crypto/ciphers.h"

#include <atomic>
#include <thread>

using testing::ElementsAre;
using testing::IsEmpty;

namespace
{

class DevicesTest : public OlderSkfTest
{
protected:
    ULONG State(const char *name)
    {
        ULONG state = 99;
        EXPECT_EQ(SKF_GetDevState(name, &state), SAR_OK);
        return state;
    }
    ULONG Random(DEVHANDLE from)
    {
        BYTE random[16];
        return SKF_GenRandom(from, random, sizeof random);
    }
};

TEST_F(DevicesTest, KeysKeepTheirNumbers)
{
    keys.PlugIn(Older());
    EXPECT_THAT(Keys(), ElementsAre("769", "770"));
    keys.Unplug(key);
    EXPECT_THAT(Keys(), ElementsAre("770"));
    EXPECT_EQ(State("769"), 0u);
    EXPECT_EQ(State("770"), 1u);
    keys.Replug(key);
    EXPECT_THAT(Keys(), ElementsAre("769", "770"));
}

// A key may be seen over USB a moment before its node is there. Only one of the sets looks.
TEST_F(DevicesTest, KeysOverUsbLeaveTheirNumbersToNodes)
{
    OlderKeyOptions options;
    options.connection = OlderKeyOptions::UsbBulkOnly;
    keys.Unplug(key);
    SimulatedKey &early = keys.PlugIn(Older(options));
    Keys();
    keys.Unplug(early);
    keys.Replug(key);
    EXPECT_THAT(Keys(), ElementsAre("769"));
}

TEST_F(DevicesTest, ListNeedsItsWholeRoom)
{
    char list[5] = "????";
    ULONG size = 4;
    EXPECT_EQ(SKF_EnumDev(1, list, &size), SAR_BUFFER_TOO_SMALL);
    EXPECT_EQ(size, 5u);
    EXPECT_STREQ(list, "????");
    EXPECT_EQ(SKF_EnumDev(1, list, &size), SAR_OK);
    EXPECT_EQ(std::string(list, 5), std::string("769\0\0", 5));
    size = 42;
    EXPECT_EQ(SKF_EnumDev(0, list, &size), SAR_OK);
    EXPECT_EQ(size, 42u);
}

TEST_F(DevicesTest, UnusualKeysCanBeOpenedByTheirListedNames)
{
    keys.Unplug(key);
    OlderKeyOptions options;
    options.shortFrames = true;
    keys.PlugIn(Older(options));
    const std::vector<std::string> names = Keys();
    ASSERT_EQ(names.size(), 1u);
    EXPECT_EQ(names[0] == "513", g_librarySet.hidesUnnumberedKeys) << names[0];
    EXPECT_EQ(State(names[0].c_str()), 1u);
    const DEVHANDLE unusual = Connect(names[0].c_str());
    EXPECT_EQ(Random(unusual), SAR_OK);
    DEVINFO info;
    ASSERT_EQ(SKF_GetDevInfo(unusual, &info), SAR_OK);
    EXPECT_STREQ(info.Manufacturer, "PathKey");
    const HAPPLICATION application = MakeOpenApplication(unusual);
    const HCONTAINER container = MakeContainer(application, "one");
    EXPECT_EQ(ImportCertificate(container, Content(700)), SAR_OK);
    EXPECT_TRUE(CertificateOf(container) == Content(700));
    EXPECT_EQ(SKF_DisConnectDev(unusual), SAR_OK);
}

TEST_F(DevicesTest, OnlyListedNamesOpenKeys)
{
    for (const char *name : {"", "256", "512", "700", "768", "900", "7", "key", "DUDAZI "}) {
        DEVHANDLE opened = nullptr;
        EXPECT_NE(SKF_ConnectDev(name, &opened), SAR_OK) << name;
        EXPECT_EQ(State(name), 0u) << name;
    }
}

TEST_F(DevicesTest, HandlesDontReachTheNextKey)
{
    const HAPPLICATION application = MakeOpenApplication(device);
    const HCONTAINER container = MakeContainer(application, "one");
    EXPECT_EQ(SKF_DisConnectDev(device), SAR_OK);
    keys.Unplug(key);
    keys.PlugIn(Older()); // takes the place of the first
    const DEVHANDLE next = Connect();
    const HAPPLICATION nextApplication = MakeOpenApplication(next);
    MakeContainer(nextApplication, "one");

    ULONG type = 0;
    EXPECT_EQ(Random(device), SAR_INVALIDPARAMERR);
    EXPECT_EQ(SKF_DisConnectDev(device), SAR_INVALIDHANDLEERR);
    EXPECT_EQ(SKF_ClearSecureState(application), SAR_INVALIDPARAMERR);
    EXPECT_EQ(SKF_GetContainerType(container, &type), SAR_INVALIDPARAMERR);
    EXPECT_EQ(SKF_GetContainerType(next, &type), SAR_INVALIDPARAMERR); // of another kind
    EXPECT_THAT(ContainersOf(nextApplication), ElementsAre("one"));
    SKF_DisConnectDev(next);
}

TEST_F(DevicesTest, PulledKeyIsToldAsRemoved)
{
    const HAPPLICATION application = MakeApplication(device);
    keys.Unplug(key);
    EXPECT_EQ(Random(device), SAR_DEVICE_REMOVED);
    DEVINFO info;
    EXPECT_EQ(SKF_GetDevInfo(device, &info), SAR_DEVICE_REMOVED);
    EXPECT_EQ(LogIn(application), SAR_DEVICE_REMOVED);
    ULONG length = 0;
    EXPECT_EQ(SKF_EnumApplication(device, nullptr, &length), SAR_DEVICE_REMOVED);
    EXPECT_THAT(Keys(), IsEmpty());
    keys.Replug(key);
    EXPECT_EQ(Random(device), SAR_DEVICE_REMOVED) << "the old connection";
}

TEST_F(DevicesTest, TellsWhatTheKeyIs)
{
    DEVINFO info;
    memset(&info, 0x55, sizeof info);
    ASSERT_EQ(SKF_GetDevInfo(device, &info), SAR_OK);
    EXPECT_STREQ(info.Manufacturer, "DUDAzi");
    EXPECT_EQ(info.Manufacturer[7], 0x55);
    EXPECT_STREQ(info.Label, "MY_TOKEN");
    EXPECT_EQ(strnlen(info.SerialNumber, sizeof info.SerialNumber), 16u);
    EXPECT_EQ(info.HWVersion.major, 1);
    EXPECT_EQ(+info.MaxECCBufferSize, g_librarySet.largestEccBuffer);
    EXPECT_EQ(+info.MaxBufferSize, 2000u);
    EXPECT_GE(+info.TotalSpace, +info.FreeSpace);
    EXPECT_GT(+info.FreeSpace, 0u);

    EXPECT_EQ(SKF_SetLabel(device, std::string(32, 'x').c_str()), SAR_INVALIDPARAMERR);
    EXPECT_EQ(SKF_SetLabel(device, std::string(31, 'x').c_str()), SAR_OK);
    ASSERT_EQ(SKF_GetDevInfo(device, &info), SAR_OK);
    EXPECT_EQ(info.Label, std::string(31, 'x'));
}

TEST_F(DevicesTest, VendorsSerialNumberGoesBeforeTheChips)
{
    OlderKeyOptions options;
    options.customSerial = std::string(24, 'S');
    keys.PlugIn(Older(options));
    const DEVHANDLE other = Connect("770");
    DEVINFO info;
    ASSERT_EQ(SKF_GetDevInfo(other, &info), SAR_OK);
    EXPECT_EQ(info.SerialNumber, options.customSerial);
    SKF_DisConnectDev(other);
}

TEST_F(DevicesTest, AnyCommandGoesThrough)
{
    const BYTE version[] = {0x80, 0xE2, 1, 0, 2}, unknown[] = {0x80, 0xFE, 0, 0, 0};
    BYTE answer[64];
    ULONG length = 3;
    EXPECT_EQ(SKF_Transmit(device, version, sizeof version, answer, &length), SAR_BUFFER_TOO_SMALL);
    EXPECT_EQ(length, 4u);
    EXPECT_EQ(SKF_Transmit(device, version, sizeof version, answer, &length), SAR_OK);
    EXPECT_THAT(std::vector<BYTE>(answer, answer + length), ElementsAre(0, 35, 0x90, 0));
    EXPECT_EQ(SKF_Transmit(device, unknown, sizeof unknown, answer, &length), SAR_OK);
    EXPECT_EQ(length, 2u) << "a refusal is an answer, too";
}

TEST_F(DevicesTest, RandomNumbersComeInPieces)
{
    std::string random(5000, '\0');
    key.ResetCounts();
    EXPECT_EQ(SKF_GenRandom(device, Data(random), 5000), SAR_OK);
    EXPECT_EQ(key.Count(0x8400), 3);
    EXPECT_NE(random.substr(4980), std::string(20, '\0'));
    EXPECT_EQ(SKF_GenRandom(device, Data(random), 0), SAR_INVALIDPARAMERR);
}

TEST_F(DevicesTest, LongLockBelongsToItsHolder)
{
    const DEVHANDLE other = Connect();
    ASSERT_EQ(SKF_LockDev(device, 1), SAR_OK);
    std::atomic<bool> hasLock{false};
    std::thread waiting([&] {
        EXPECT_EQ(SKF_LockDev(other, 1), SAR_OK);
        hasLock = true;
    });
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
    EXPECT_EQ(SKF_UnlockDev(other), SAR_OK); // it has nothing to give back
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
    EXPECT_FALSE(hasLock);
    EXPECT_EQ(Random(other), SAR_OK) << "only who locks is locked out";
    EXPECT_EQ(SKF_DisConnectDev(device), SAR_OK); // gives it back
    waiting.join();
    EXPECT_EQ(SKF_DisConnectDev(other), SAR_OK);
    device = Connect();
    EXPECT_EQ(SKF_LockDev(device, 1), SAR_OK);
}

TEST_F(DevicesTest, DeviceKeyIsProvenByTheLastRandomNumber)
{
    const auto prove = [&](const Bytes &deviceKey) {
        Bytes challenge(16);
        EXPECT_EQ(SKF_GenRandom(device, challenge.data(), 16), SAR_OK);
        const Bytes proof = ciphers::Encrypt("SM4-ECB", deviceKey, {}, challenge);
        return SKF_DevAuth(device, proof.data(), 16);
    };
    const std::string text = "7390215473902154";
    const Bytes first(text.begin(), text.end()), second(16, 0x77);
    EXPECT_EQ(prove(second), SAR_USER_NOT_LOGGED_IN);
    EXPECT_EQ(SKF_ChangeDevAuthKey(device, second.data(), 16), SAR_USER_NOT_LOGGED_IN);
    EXPECT_EQ(prove(first), SAR_OK);
    EXPECT_EQ(SKF_ChangeDevAuthKey(device, second.data(), 15), SAR_INVALIDPARAMERR);
    EXPECT_EQ(SKF_ChangeDevAuthKey(device, second.data(), 16), SAR_OK);
    EXPECT_EQ(prove(second), SAR_OK);
}

} // namespace
