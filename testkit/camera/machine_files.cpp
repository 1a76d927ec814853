#include "testkit/camera/machine_files.h"

#include <algorithm>
#include <cctype>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <sys/stat.h>

namespace fs = std::filesystem;

namespace
{

const char kController[] = "0000:00:14.0";
constexpr int kVideoMajor = 81;
constexpr int kInputMajor = 13;

std::string InCase(std::string text, int (*change)(int))
{
    std::transform(text.begin(), text.end(), text.begin(), change);
    return text;
}

// As udev writes names into links.
std::string LinkName(std::string text)
{
    for (char &c : text)
        if (!std::isalnum(static_cast<unsigned char>(c)) && !strchr("#+-.:=@_", c))
            c = '_';
    return text;
}

} // namespace

MachineFiles::MachineFiles(const std::string &root, const SimulatedCameraOptions &options,
                           int number)
    : m_root(root)
{
    // A camera behind a hub ("2.1") lies in the hub's folder.
    m_device = std::string("/sys/devices/pci0000:00/") + kController + "/usb1";
    for (size_t dot = options.port.find('.'); dot != std::string::npos;
         dot = options.port.find('.', dot + 1))
        m_device += "/1-" + options.port.substr(0, dot);
    m_device += "/1-" + options.port;
    m_interface = m_device + "/1-" + options.port + ":1.0";
    m_pathName = std::string("pci-") + kController + "-usb-0:" + options.port + ":1.0";
    m_idName = "usb-" + LinkName(options.name);
    m_busInfo = std::string("usb-") + kController + "-" + options.port;

    AddUsbDevice(options);
    if (options.button)
        AddButton(options, number);
    AddVideoNode(options, 2 * number, 0);
    AddVideoNode(options, 2 * number + 1, 1);
}

MachineFiles::~MachineFiles()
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

std::string MachineFiles::InputDescription() const
{
    return m_inputDescription;
}

void MachineFiles::Write(const std::string &path, const std::string &text)
{
    fs::create_directories(fs::path(m_root + path).parent_path());
    std::ofstream(m_root + path) << text;
}

void MachineFiles::Link(const std::string &path, const std::string &target)
{
    fs::create_directories(fs::path(m_root + path).parent_path());
    fs::create_symlink(target, m_root + path);
    if (path.compare(0, m_device.size(), m_device) != 0)
        m_made.push_back(path);
}

void MachineFiles::AddUsbDevice(const SimulatedCameraOptions &options)
{
    const std::string vid = InCase(options.vid, std::tolower);
    const std::string pid = InCase(options.pid, std::tolower);
    const std::string relative = "../../.." + m_device.substr(4);
    const std::string portName = "1-" + options.port;

    Write(m_device + "/uevent",
          "DEVTYPE=usb_device\nDRIVER=usb\nPRODUCT=" + vid + "/" + pid + "/100\n");
    Write(m_device + "/idVendor", vid + "\n");
    Write(m_device + "/idProduct", pid + "\n");
    Write(m_device + "/bcdDevice", "0100\n");
    Write(m_device + "/product", options.name + "\n");
    Write(m_device + "/manufacturer", "Simulated\n");
    Write(m_device + "/speed", "480\n");
    Link(m_device + "/subsystem", "/sys/bus/usb");
    Link("/sys/bus/usb/devices/" + portName, relative);

    Write(m_interface + "/uevent", "DEVTYPE=usb_interface\nDRIVER=uvcvideo\n");
    Write(m_interface + "/modalias", "usb:v" + InCase(options.vid, std::toupper) + "p" +
                                         InCase(options.pid, std::toupper) +
                                         "d0100dcEFdsc02dp01ic0Eisc01ip00in00\n");
    Write(m_interface + "/bInterfaceClass", "0e\n");
    Write(m_interface + "/bInterfaceNumber", "00\n");
    Link(m_interface + "/subsystem", "/sys/bus/usb");
    Link("/sys/bus/usb/devices/" + portName + ":1.0", relative + "/" + portName + ":1.0");
}

void MachineFiles::AddNode(const std::string &node, int major, int minor)
{
    // umockdev's preload library takes the device numbers from here.
    std::string name = node.substr(5);
    std::replace(name.begin(), name.end(), '/', '_');
    Link("/dev/.node/" + name, std::to_string(major) + ":" + std::to_string(minor));
}

void MachineFiles::AddVideoNode(const SimulatedCameraOptions &options, int number, int index)
{
    const std::string name = "video" + std::to_string(number);
    const std::string node = "/dev/" + name;
    const std::string device = m_interface + "/video4linux/" + name;
    const std::string numbers = std::to_string(kVideoMajor) + ":" + std::to_string(number);

    Write(device + "/uevent", "MAJOR=" + std::to_string(kVideoMajor) +
                                  "\nMINOR=" + std::to_string(number) + "\nDEVNAME=" + name + "\n");
    Write(device + "/dev", numbers + "\n");
    Write(device + "/index", std::to_string(index) + "\n");
    Write(device + "/name", options.name + "\n");
    Link(device + "/device", "../../../" + fs::path(m_interface).filename().string());
    Link(device + "/subsystem", "/sys/class/video4linux");
    Link("/sys/class/video4linux/" + name, "../.." + device.substr(4));
    Link("/sys/dev/char/" + numbers, "../.." + device.substr(4));

    Write(node, "");
    m_made.push_back(node);
    AddNode(node, kVideoMajor, number);
    const std::string suffix = "-video-index" + std::to_string(index);
    Link("/dev/v4l/by-path/" + m_pathName + suffix, "../../" + name);
    // Two cameras of one product share this name; the later one keeps it.
    const std::string byId = "/dev/v4l/by-id/" + m_idName + suffix;
    if (!fs::is_symlink(m_root + byId))
        Link(byId, "../../" + name);
    (index == 0 ? m_pictureNode : m_metadataNode) = node;
    if (index == 0)
        m_pictureDevice = device;
}

void MachineFiles::AddButton(const SimulatedCameraOptions &options, int number)
{
    const std::string input = "input" + std::to_string(10 + number);
    const std::string event = "event" + std::to_string(10 + number);
    const std::string device = m_interface + "/input/" + input;
    const std::string name = options.name + ": " + options.name;
    const std::string physical = m_busInfo + "/button";

    Write(device + "/name", name + "\n");
    Write(device + "/phys", physical + "\n");
    Write(device + "/uevent", "NAME=\"" + name + "\"\nPHYS=\"" + physical + "\"\n");
    Link(device + "/subsystem", "/sys/class/input");
    Link("/sys/class/input/" + input, "../.." + device.substr(4));
    Write(device + "/" + event + "/uevent", "DEVNAME=input/" + event + "\n");
    Link("/sys/class/input/" + event, "../.." + device.substr(4) + "/" + event);

    m_buttonNode = "/dev/input/" + event;
    fs::create_directories(m_root + "/dev/input");
    mkfifo((m_root + m_buttonNode).c_str(), 0600);
    m_made.push_back(m_buttonNode);
    AddNode(m_buttonNode, kInputMajor, 74 + number);
    Link("/dev/input/by-path/" + m_pathName + "-event", "../" + event);

    m_inputDescription = "I: Bus=0003 Vendor=" + InCase(options.vid, std::tolower) +
                         " Product=" + InCase(options.pid, std::tolower) +
                         " Version=0100\nN: Name=\"" + name + "\"\nP: Phys=" + physical +
                         "\nS: Sysfs=" + device.substr(4) + "\nU: Uniq=\nH: Handlers=kbd " + event +
                         " \nB: PROP=0\nB: EV=3\nB: KEY=100000 0 0 0\n\n";
}
