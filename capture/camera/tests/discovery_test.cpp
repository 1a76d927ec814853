#include "capture/base/cipher_keys.h"
#include "capture/camera/discovery/key_device_linux.h"
#include "capture/camera/profile/device_license_manager.h"
#include "testkit/camera/simulated_camera.h"
#include "testkit/temporary_folder.h"

#include <algorithm>
#include <cstdlib>
#include <gtest/gtest.h>
#include <linux/videodev2.h>

namespace
{

SimulatedCameraOptions Camera(const std::string &vid, const std::string &pid,
                              const std::string &port)
{
    SimulatedCameraOptions options;
    options.vid = vid;
    options.pid = pid;
    options.port = port;
    options.mjpgSizes = {{640, 480}, {800, 600}, {640, 480}};
    return options;
}

std::vector<std::string> SizeTexts(const std::vector<tagResolution> &sizes)
{
    std::vector<std::string> texts;
    for (const tagResolution &size : sizes)
        texts.push_back(std::to_string(size.m_iWidth) + "x" + std::to_string(size.m_iHeight) +
                        (size.m_bLegal ? "" : " added"));
    return texts;
}

using Find = int (CKeyDeviceLinux::*)(tagVideoDeviceInfo &);

} // namespace

// Ports 1, 2.1 and 11 look alike to a search for "1".
TEST(Discovery, GivesEachCameraItsOwnNode)
{
    SimulatedDesk desk;
    SimulatedCameraOptions silent = Camera("1E4F", "012C", "11");
    silent.button = false;
    const SimulatedCamera *cameras[] = {&desk.PlugIn(Camera("1E4E", "0109", "2.1")),
                                        &desk.PlugIn(Camera("3C4D", "1A2B", "1")),
                                        &desk.PlugIn(silent)};
    CKeyDeviceLinux machine;
    ASSERT_EQ(3, machine.RefreshDevices());
    const auto nodeOf = [&](Find find) {
        tagVideoDeviceInfo info;
        EXPECT_EQ(0, (machine.*find)(info));
        return info.m_strPath;
    };
    EXPECT_EQ(cameras[0]->Node(), nodeOf(&CKeyDeviceLinux::FindPORDevice));
    EXPECT_EQ(cameras[1]->Node(), nodeOf(&CKeyDeviceLinux::FindDOCDevice));
    EXPECT_EQ(cameras[2]->Node(), nodeOf(&CKeyDeviceLinux::FindADVDevice));
    tagVideoDeviceInfo none;
    EXPECT_EQ(-2000, machine.FindPORIRDevice(none));
    EXPECT_EQ(-1, none.m_iType);

    ASSERT_EQ(3, machine.RefreshDevicesBy_sys_class_video4linux());
    EXPECT_EQ(cameras[0]->Node(), nodeOf(&CKeyDeviceLinux::FindPORDevice));
    EXPECT_EQ(cameras[1]->Node(), nodeOf(&CKeyDeviceLinux::FindDOCDevice));
    EXPECT_EQ(cameras[2]->Node(), nodeOf(&CKeyDeviceLinux::FindADVDevice));
}

TEST(Discovery, FindsNothingOnAMachineWithoutCameras)
{
    SimulatedDesk desk;
    CKeyDeviceLinux machine;
    EXPECT_EQ(0, machine.RefreshDevices());
    EXPECT_GT(0, machine.RefreshDevicesBy_sys_class_video4linux());
    EXPECT_EQ(CVideoDeviceBase::GetInstance(), CVideoDeviceBase::GetInstance());
}

TEST(Discovery, DescribesADocumentCamera)
{
    SimulatedDesk desk;
    desk.PlugIn(Camera("3c4d", "2b1a", "1")); // is never one
    SimulatedCameraOptions options = Camera("3c4d", "a640", "2");
    options.controls = {{V4L2_CID_SHARPNESS, 0, 6, 1, 4}};
    options.yuyvSizes.clear();
    SimulatedCamera &camera = desk.PlugIn(options);
    CKeyDeviceLinux machine;
    tagVideoDeviceInfo info;
    ASSERT_EQ(0, machine.FindDOCDevice(info));
    EXPECT_EQ(camera.Node(), info.m_strPath);
    EXPECT_EQ(4, info.m_iType);
    EXPECT_EQ(4608, info.m_defaultResolution.m_iWidth);
    EXPECT_EQ(4608, info.m_currentResolution.m_iWidth);
    EXPECT_EQ(VIDEO_TYPE_MJPG, info.m_iVideoType);
    EXPECT_EQ((std::vector<std::string>{"4608x3456 added", "4000x3000 added", "3742x2806 added",
                                        "800x600", "640x480"}),
              SizeTexts(info.m_vecMjpgResolutions));
}

TEST(Discovery, TellsTheHardwareByTheSharpnessControl)
{
    struct Case
    {
        int defaultValue, maximum;
        bool gain;
        int documentType, portraitType;
    };
    const Case cases[] = {
        {3, 15, false, 1, 2},    {4, 15, false, 10, 13},  {4, 10, false, 300, 13},
        {28, 100, false, 7, 7},  {28, 6, false, 8, 8},    {40, 100, false, 300, 400},
        {50, 100, false, 6, 12}, {50, 100, true, 12, 12}, {1, 10, false, 300, 400}};
    for (const Case &c : cases) {
        SCOPED_TRACE(testing::Message() << c.defaultValue << " of " << c.maximum);
        SimulatedDesk desk;
        for (const char *pid : {"1A2B", "E0C8"}) {
            SimulatedCameraOptions options = Camera("3C4D", pid, pid[0] == '1' ? "1" : "2");
            options.controls = {{V4L2_CID_SHARPNESS, 0, c.maximum, 1, c.defaultValue}};
            if (c.gain)
                options.controls.push_back({V4L2_CID_GAIN, 0, 10, 1, 1});
            desk.PlugIn(options);
        }
        CKeyDeviceLinux machine;
        tagVideoDeviceInfo document, portrait;
        ASSERT_EQ(0, machine.FindDOCDevice(document));
        ASSERT_EQ(0, machine.FindPORDevice(portrait));
        EXPECT_EQ(c.documentType, document.m_iType);
        EXPECT_EQ(c.portraitType, portrait.m_iType);
    }
}

TEST(Discovery, TakesACameraThatTheCallerNames)
{
    SimulatedDesk desk;
    desk.PlugIn(Camera("0ABC", "12EF", "1"));
    CKeyDeviceLinux machine;
    tagVideoDeviceInfo info;
    EXPECT_EQ(1, machine.AddExtraPORDevice("0ABC", "FFFF", info));
    EXPECT_EQ("", info.m_strPath);
    ASSERT_EQ(0, machine.AddExtraPORDevice("0abc", "12ef", info));
    EXPECT_EQ(400, info.m_iType);
    EXPECT_EQ(800, info.m_defaultResolution.m_iWidth);
    EXPECT_EQ(800, info.m_currentResolution.m_iWidth);
}

TEST(Discovery, ReportsACameraWithoutSizes)
{
    SimulatedDesk desk;
    SimulatedCameraOptions options = Camera("3C4D", "1A2B", "1");
    options.mjpgSizes.clear();
    options.yuyvSizes.clear();
    desk.PlugIn(options);
    CKeyDeviceLinux machine;
    tagVideoDeviceInfo info;
    EXPECT_EQ(-1999, machine.FindDOCDevice(info));
}

// A device profile lies beside the program, so this runs a copy of the program in a folder of its
// own, which then comes here again.
TEST(Discovery, FollowsTheDeviceProfile)
{
    if (!getenv("BESIDE_A_PROFILE")) {
        const TemporaryFolder folder;
        std::filesystem::copy_file("/proc/self/exe", folder / "program");
        CDeviceLicenseManager profile;
        ASSERT_EQ(0, profile.SetLicenseContent(R"({
            "products": [
                {"vid": "0abc", "pid": "12EF", "deviceType": "DOC", "defaultValues": [3264, 2448, 1],
                 "fakeResolutions": [[3264, 2448], [800, 600]]},
                {"vid": "3C4D", "pid": "A3E8", "deviceType": "POR"}],
            "solutions": [
                {"solutionTypeName": "A", "parameters": {"sharpness": [0, 6, 1, 3, 0],
                                                         "gamma": [1, 2, 1, 1, 0]}},
                {"solutionTypeName": "B", "parameters": {"sharpness": [0, 6, 1, 3, 0],
                                                         "gamma": [72, 500, 1, 100, 0]}}],
            "solutionDictionary": [{"ID": 16, "name": "A"}, {"ID": 17, "name": "b"}]})"));
        ASSERT_EQ(0, profile.SaveLicense(folder / "license.vd", ProfileFileKey()));
        const std::string command =
            "cd " + folder.Path() +
            " && BESIDE_A_PROFILE=1 ./program --gtest_filter=Discovery.FollowsTheDeviceProfile";
        EXPECT_EQ(0, std::system(command.c_str()));
        return;
    }
    SimulatedDesk desk;
    desk.PlugIn(Camera("3C4D", "1A2B", "1")); // a document camera that the profile doesn't list
    SimulatedCameraOptions listed = Camera("0ABC", "12EF", "2");
    listed.controls = {{V4L2_CID_SHARPNESS, 0, 6, 1, 3}, {V4L2_CID_GAMMA, 72, 500, 1, 100}};
    const std::string node = desk.PlugIn(listed).Node();
    desk.PlugIn(Camera("3C4D", "A3E8", "3")); // listed as one kind and built in as another

    CKeyDeviceLinux machine;
    tagVideoDeviceInfo document, portrait;
    ASSERT_EQ(0, machine.FindDOCDevice(document));
    EXPECT_EQ(node, document.m_strPath);
    EXPECT_EQ(17, document.m_iType);
    EXPECT_EQ(3264, document.m_defaultResolution.m_iWidth);
    EXPECT_EQ((std::vector<std::string>{"3264x2448 added", "800x600 added", "640x480"}),
              SizeTexts(document.m_vecMjpgResolutions));
    ASSERT_EQ(0, machine.FindPORDevice(portrait));
    EXPECT_EQ("A3E8", [&] {
        std::string pid = portrait.m_strPid;
        std::transform(pid.begin(), pid.end(), pid.begin(), toupper);
        return pid;
    }());
}
