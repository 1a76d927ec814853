#include "testkit/machine/usb_device_files.h"

#include <algorithm>
#include <cctype>
#include <filesystem>
#include <fstream>
#include <sys/stat.h>

namespace fs = std::filesystem;

namespace
{

const char kController[] = "0000:00:14.0";
constexpr int kUsbMajor = 189;

std::string InCase(std::string text, int (*change)(int))
{
    std::transform(text.begin(), text.end(), text.begin(), change);
    return text;
}

// From a folder two levels below /sys.
std::string FromClass(const std::string &device)
{
    return "../.." + device.substr(4);
}

} // namespace

UsbDeviceFiles::UsbDeviceFiles(const std::string &root, const UsbIdentity &identity)
    : m_root(root),
      m_vid(InCase(identity.vid, std::tolower)),
      m_pid(InCase(identity.pid, std::tolower))
{
    // A device behind a hub ("2.1") lies in the hub's folder.
    const std::string &port = identity.port;
    m_device = std::string("/sys/devices/pci0000:00/") + kController + "/usb1";
    for (size_t dot = port.find('.'); dot != std::string::npos; dot = port.find('.', dot + 1))
        m_device += "/1-" + port.substr(0, dot);
    m_device += "/1-" + port;
    m_interface = m_device + "/1-" + port + ":1.0";
    m_pathName = std::string("pci-") + kController + "-usb-0:" + port + ":1.0";
    m_busInfo = std::string("usb-") + kController + "-" + port;

    const std::string relative = "../../.." + m_device.substr(4);
    Write(m_device + "/uevent",
          "DEVTYPE=usb_device\nDRIVER=usb\nPRODUCT=" + m_vid + "/" + m_pid + "/100\n");
    Write(m_device + "/idVendor", m_vid + "\n");
    Write(m_device + "/idProduct", m_pid + "\n");
    Write(m_device + "/bcdDevice", "0100\n");
    Write(m_device + "/product", identity.name + "\n");
    Write(m_device + "/manufacturer", "Simulated\n");
    Write(m_device + "/speed", "480\n");
    Write(m_device + "/busnum", "1\n");
    Write(m_device + "/devpath", port + "\n");
    if (!identity.serial.empty())
        Write(m_device + "/serial", identity.serial + "\n");
    if (identity.number > 0)
        AddUsbNode(identity);
    Link(m_device + "/subsystem", "/sys/bus/usb");
    Link("/sys/bus/usb/devices/1-" + port, relative);

    Write(m_interface + "/uevent", "DEVTYPE=usb_interface\nDRIVER=" + identity.driver + "\n");
    Write(m_interface + "/modalias", "usb:v" + InCase(identity.vid, std::toupper) + "p" +
                                         InCase(identity.pid, std::toupper) + "d0100dcEFdsc02dp01" +
                                         identity.interfaceId + "in00\n");
    Write(m_interface + "/bInterfaceClass", identity.interfaceClass + "\n");
    Write(m_interface + "/bInterfaceNumber", "00\n");
    Link(m_interface + "/subsystem", "/sys/bus/usb");
    Link("/sys/bus/usb/devices/1-" + port + ":1.0", relative + "/1-" + port + ":1.0");
}

std::string UsbDeviceFiles::NodeOf(int number)
{
    const std::string digits = std::to_string(number);
    return "/dev/bus/usb/001/" + std::string(3 - digits.size(), '0') + digits;
}

void UsbDeviceFiles::AddUsbNode(const UsbIdentity &identity)
{
    const std::string node = NodeOf(identity.number), number = std::to_string(identity.number);
    const int minor = identity.number - 1;
    std::ofstream(m_root + m_device + "/uevent", std::ios::app)
        << "MAJOR=" << kUsbMajor << "\nMINOR=" << minor << "\nDEVNAME=" << node.substr(5)
        << "\nBUSNUM=001\nDEVNUM=" << node.substr(node.size() - 3) << "\n";
    Write(m_device + "/dev", std::to_string(kUsbMajor) + ":" + std::to_string(minor) + "\n");
    Write(m_device + "/devnum", number + "\n");
    Write(m_device + "/bConfigurationValue", "1\n");
    Write(m_device + "/bNumConfigurations", "1\n");
    Write(m_device + "/descriptors", identity.descriptors);
    Write(node, "");
    RemoveLater(node);
    SetNumbers(node, kUsbMajor, minor);
}

UsbDeviceFiles::~UsbDeviceFiles()
{
    std::error_code ignored;
    for (auto path = m_made.rbegin(); path != m_made.rend(); ++path) {
        fs::remove(m_root + *path, ignored);
        // Folders of links go with their last link; /dev itself stays.
        fs::path folder = fs::path(*path).parent_path();
        while (folder != "/dev" && folder != "/sys/bus" && folder.has_relative_path() &&
               fs::remove(m_root + folder.string(), ignored))
            folder = folder.parent_path();
    }
    fs::remove_all(m_root + m_device, ignored);
}

void UsbDeviceFiles::Write(const std::string &path, const std::string &text)
{
    fs::create_directories(fs::path(m_root + path).parent_path());
    std::ofstream(m_root + path) << text;
}

void UsbDeviceFiles::Link(const std::string &path, const std::string &target)
{
    fs::create_directories(fs::path(m_root + path).parent_path());
    fs::create_symlink(target, m_root + path);
    if (path.compare(0, m_device.size(), m_device) != 0)
        m_made.push_back(path);
}

void UsbDeviceFiles::SetNumbers(const std::string &node, int major, int minor)
{
    // umockdev's preload library takes the device numbers from here.
    std::string name = node.substr(5);
    std::replace(name.begin(), name.end(), '/', '_');
    Link("/dev/.node/" + name, std::to_string(major) + ":" + std::to_string(minor));
}

void UsbDeviceFiles::AddNode(const std::string &device, const std::string &subsystem,
                             const std::string &name, int major, int minor, NodeKind kind,
                             const std::string &more)
{
    const std::string node = "/dev/" + name;
    const std::string numbers = std::to_string(major) + ":" + std::to_string(minor);
    const bool blocks = kind == NodeKind::Blocks;
    Write(device + "/uevent", "MAJOR=" + std::to_string(major) + "\nMINOR=" +
                                  std::to_string(minor) + "\nDEVNAME=" + name + "\n" + more);
    Write(device + "/dev", numbers + "\n");
    Link(device + "/subsystem", "/sys/class/" + subsystem);
    Link("/sys/class/" + subsystem + "/" + fs::path(device).filename().string(), FromClass(device));
    Link((blocks ? "/sys/dev/block/" : "/sys/dev/char/") + numbers, FromClass(device));

    Write(node, "");
    if (blocks) // umockdev tells block devices by this bit
        chmod((m_root + node).c_str(), S_ISVTX | 0644);
    RemoveLater(node);
    SetNumbers(node, major, minor);
}
