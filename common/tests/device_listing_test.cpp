#include "common/device_listing.h"
#include "testkit/temporary_folder.h"

#include <gtest/gtest.h>

namespace
{

// The /sys of a machine with cameras, as files in a folder.
class Machine
{
public:
    std::string Root() const { return m_folder.Path(); }

    // Gives the block that the kernel's list has for the camera's button.
    std::string AddCamera(const std::string &port, const std::string &pid, int firstNode)
    {
        const std::string usb = "/devices/pci0/usb1/" + port, interface = usb + "/" + port + ":1.0";
        AddUsbDevice(usb, pid);
        // The metadata node comes first, as directory order may have it.
        AddNode(interface, firstNode + 1, 1);
        AddNode(interface, firstNode, 0);
        return "I: Bus=0003 Vendor=3c4d Product=" + pid + " Version=0100\n" +
               "N: Name=\"Scan: Cam\"\nP: Phys=usb-0000:00:14.0-" + port + "/button\n" +
               "S: Sysfs=" + interface + "/input/input9\nU: Uniq=\nH: Handlers=kbd event9\n\n";
    }

    void AddUsbDevice(const std::string &path, const std::string &pid)
    {
        Write(path + "/idVendor", "3c4d\n");
        Write(path + "/idProduct", pid + "\n");
        Write(path + "/product", " Scanner\n");
        Link("/bus/usb/devices/" + path.substr(path.rfind('/') + 1), "../../.." + path);
    }

private:
    void AddNode(const std::string &interface, int number, int index)
    {
        const std::string name = "video" + std::to_string(number);
        Write(interface + "/video4linux/" + name + "/index", std::to_string(index) + "\n");
        Write(interface + "/video4linux/" + name + "/name", "Scan Cam\n");
        Link("/class/video4linux/" + name, "../.." + interface + "/video4linux/" + name);
    }
    void Write(const std::string &path, const std::string &text)
    {
        const std::filesystem::path file = m_folder / ("sys" + path);
        std::filesystem::create_directories(file.parent_path());
        std::ofstream(file) << text;
    }
    void Link(const std::string &path, const std::string &target)
    {
        const std::filesystem::path link = m_folder / ("sys" + path);
        std::filesystem::create_directories(link.parent_path());
        std::filesystem::create_symlink(target, link);
    }

    TemporaryFolder m_folder;
};

std::string Describe(const std::vector<tagDeviceInfo> &devices)
{
    std::string text;
    for (const tagDeviceInfo &device : devices)
        text += device.m_strPid + " " + device.m_strDeviceClass + " " + device.m_strVersion + " " +
                device.m_strPath + " " + device.m_strDeviceName + "\n";
    return text;
}

} // namespace

TEST(DeviceListingTest, EveryCameraGetsItsOwnNode)
{
    Machine machine;
    std::string list = "I: Bus=0011 Vendor=0001 Product=0001 Version=ab41\nN: Name=\"Keys=ok\"\n"
                       "S: Sysfs=/devices/platform/i8042/input/input0\n\n";
    // Port 1 is a part of 1-2.1's and 11's names; port 3 has no button.
    list += machine.AddCamera("1-2.1", "0002", 4);
    list += machine.AddCamera("1-1", "0001", 0);
    list += machine.AddCamera("1-11", "0011", 10);
    machine.AddCamera("1-3", "0003", 2);
    machine.AddUsbDevice("/devices/pci0/usb1/1-4", "0004");

    EXPECT_EQ(Describe(ListDevices(machine.Root(), list)),
              "0001  ab41  \n"
              "0002 v4l index0 /dev/video4 Scan: Cam\n"
              "0001 v4l index0 /dev/video0 Scan: Cam\n"
              "0011 v4l index0 /dev/video10 Scan: Cam\n"
              "0003 v4l index0 /dev/video2 Scan Cam\n"
              "0004 usb   Scanner\n");
}

TEST(DeviceListingTest, WorksWithoutInputDevices)
{
    Machine machine;
    machine.AddUsbDevice("/devices/pci0/usb1/1-4", "0004");
    machine.AddUsbDevice("/devices/pci0/usb1/1-5", "0004"); // equal ids count once
    EXPECT_EQ(ReadInputDeviceList(machine.Root()), "");
    EXPECT_EQ(Describe(ListDevices(machine.Root(), "")), "0004 usb   Scanner\n");
    EXPECT_EQ(Describe(ListDevices(machine.Root() + "/missing", "")), "");
}

TEST(CommonDeviceTest, Filters)
{
    tagDeviceInfo camera;
    camera.m_strVid = "3c4d";
    camera.m_strPid = "00aa";
    camera.m_strDeviceClass = "v4l";
    camera.m_strVersion = "index0";
    std::vector<tagDeviceInfo> devices(3);
    devices[1] = camera;

    std::vector<tagDeviceInfo> found;
    CCommonDevice::FilterDeviceByVIDPID("3C4D", "00AA", devices, found);
    EXPECT_EQ(found.size(), 1u);
    CCommonDevice::FilterDeviceByVIDPID("3C4D", "00AA", devices, found, "INDEX0");
    EXPECT_EQ(found.size(), 0u);
    CCommonDevice::FilterDeviceByDeviceClass("V4L", devices, devices);
    EXPECT_EQ(devices.size(), 1u);
}
