#include "testkit/camera/machine_files.h"

#include <cctype>
#include <cstring>
#include <filesystem>

namespace fs = std::filesystem;

namespace
{

constexpr int kVideoMajor = 81;

// As udev writes names into links.
std::string LinkName(std::string text)
{
    for (char &c : text)
        if (!std::isalnum(static_cast<unsigned char>(c)) && !strchr("#+-.:=@_", c))
            c = '_';
    return text;
}

UsbIdentity IdentityOf(const SimulatedCameraOptions &options)
{
    UsbIdentity identity;
    identity.vid = options.vid;
    identity.pid = options.pid;
    identity.name = options.name;
    identity.port = options.port;
    identity.interfaceClass = "0e";
    identity.interfaceId = "ic0Eisc01ip00";
    identity.driver = "uvcvideo";
    return identity;
}

} // namespace

MachineFiles::MachineFiles(const std::string &root, const SimulatedCameraOptions &options,
                           int number)
    : m_root(root), m_files(root, IdentityOf(options)), m_idName("usb-" + LinkName(options.name))
{
    if (options.button)
        AddButton(options, number);
    AddVideoNode(options, 2 * number, 0);
    AddVideoNode(options, 2 * number + 1, 1);
}

std::string MachineFiles::InputDescription() const
{
    return m_inputDescription;
}

void MachineFiles::AddVideoNode(const SimulatedCameraOptions &options, int number, int index)
{
    const std::string name = "video" + std::to_string(number);
    const std::string node = "/dev/" + name;
    const std::string device = m_files.Interface() + "/video4linux/" + name;
    m_files.AddNode(device, "video4linux", name, kVideoMajor, number);
    m_files.Write(device + "/index", std::to_string(index) + "\n");
    m_files.Write(device + "/name", options.name + "\n");
    m_files.Link(device + "/device",
                 "../../../" + fs::path(m_files.Interface()).filename().string());

    const std::string suffix = "-video-index" + std::to_string(index);
    m_files.Link("/dev/v4l/by-path/" + m_files.PathName() + suffix, "../../" + name);
    // Two cameras of one product share this name; the later one keeps it.
    const std::string byId = "/dev/v4l/by-id/" + m_idName + suffix;
    if (!fs::is_symlink(m_root + byId))
        m_files.Link(byId, "../../" + name);
    (index == 0 ? m_pictureNode : m_metadataNode) = node;
    if (index == 0)
        m_pictureDevice = device;
}

void MachineFiles::AddButton(const SimulatedCameraOptions &options, int number)
{
    const std::string input = "input" + std::to_string(10 + number);
    const std::string event = "event" + std::to_string(10 + number);
    const std::string device = m_files.Interface() + "/input/" + input;
    const std::string name = options.name + ": " + options.name;
    const std::string physical = BusInfo() + "/button";

    m_files.Write(device + "/name", name + "\n");
    m_files.Write(device + "/phys", physical + "\n");
    m_files.Write(device + "/uevent", "NAME=\"" + name + "\"\nPHYS=\"" + physical + "\"\n");
    m_files.Link(device + "/subsystem", "/sys/class/input");
    m_files.Link("/sys/class/input/" + input, "../.." + device.substr(4));
    m_files.Write(device + "/" + event + "/uevent", "DEVNAME=input/" + event + "\n");
    m_files.Link("/sys/class/input/" + event, "../.." + device.substr(4) + "/" + event);

    m_inputDescription = "I: Bus=0003 Vendor=" + m_files.Vid() + " Product=" + m_files.Pid() +
                         " Version=0100\nN: Name=\"" + name + "\"\nP: Phys=" + physical +
                         "\nS: Sysfs=" + device.substr(4) + "\nU: Uniq=\nH: Handlers=kbd " + event +
                         " \nB: PROP=0\nB: EV=3\nB: KEY=100000 0 0 0\n\n";
}
