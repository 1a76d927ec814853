#include "didu/testkit/machine/key_files.h"

namespace
{

constexpr int kScsiGenericMajor = 21;

} // namespace

KeyFiles::KeyFiles(const std::string &root, const UsbIdentity &identity, const std::string &vendor,
                   const std::string &product, int number)
    : m_files(root, identity)
{
    const std::string host = std::to_string(number), address = host + ":0:0:0";
    const std::string target = m_files.Interface() + "/host" + host + "/target" + host + ":0:0";
    const std::string unit = target + "/" + address, name = "sg" + host;
    m_files.Write(unit + "/uevent", "DEVTYPE=scsi_device\n");
    m_files.Write(unit + "/vendor", vendor + "\n");
    m_files.Write(unit + "/model", product + "\n");
    m_files.Write(unit + "/type", "0\n");
    m_files.Link(unit + "/subsystem", "/sys/bus/scsi");
    m_files.Link("/sys/bus/scsi/devices/" + address, "../../.." + unit.substr(4));

    m_node = "/dev/" + name;
    m_nodeDevice = unit + "/scsi_generic/" + name;
    m_files.AddNode(m_nodeDevice, "scsi_generic", name, kScsiGenericMajor, number);
    m_files.Link(m_nodeDevice + "/device", "../../../" + address);
}
