#include "didu/testkit/machine/key_files.h"

namespace
{

constexpr int kScsiGenericMajor = 21;
constexpr int kCdDriveMajor = 11;

} // namespace

std::string KeyFiles::NodeOf(const UsbIdentity &identity, KeyNodeKind kind, int number)
{
    if (kind == KeyNodeKind::Usb)
        return UsbDeviceFiles::NodeOf(identity.number);
    return (kind == KeyNodeKind::CdDrive ? "/dev/sr" : "/dev/sg") + std::to_string(number);
}

KeyFiles::KeyFiles(const std::string &root, const UsbIdentity &identity, KeyNodeKind kind,
                   int number, const std::string &inquiry)
    : m_node(NodeOf(identity, kind, number)), m_files(root, identity), m_devices({m_files.Device()})
{
    if (kind != KeyNodeKind::Usb)
        AddScsiDevice(kind, number, inquiry);
}

void KeyFiles::AddScsiDevice(KeyNodeKind kind, int number, const std::string &inquiry)
{
    const bool isDrive = kind == KeyNodeKind::CdDrive;
    const std::string host = std::to_string(number), address = host + ":0:0:0";
    const std::string target = m_files.Interface() + "/host" + host + "/target" + host + ":0:0";
    const std::string unit = target + "/" + address;
    m_files.Write(unit + "/uevent", "DEVTYPE=scsi_device\n");
    m_files.Write(unit + "/type", isDrive ? "5\n" : "0\n");
    if (!inquiry.empty()) {
        m_files.Write(unit + "/vendor", inquiry.substr(0, 8) + "\n");
        m_files.Write(unit + "/model", inquiry.substr(8) + "\n");
    }
    m_files.Link(unit + "/subsystem", "/sys/bus/scsi");
    m_files.Link("/sys/bus/scsi/devices/" + address, "../../.." + unit.substr(4));

    const std::string subsystem = isDrive ? "block" : "scsi_generic";
    const std::string name = m_node.substr(5);
    const std::string device = unit + "/" + subsystem + "/" + name;
    if (isDrive)
        m_files.AddNode(device, subsystem, name, kCdDriveMajor, number,
                        UsbDeviceFiles::NodeKind::Blocks, "DEVTYPE=disk\n");
    else
        m_files.AddNode(device, subsystem, name, kScsiGenericMajor, number);
    m_files.Link(device + "/device", "../../../" + address);
    m_devices.push_back(device);
}
