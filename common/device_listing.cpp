#include "common/device_listing.h"

#include "common/file_pro.h"
#include "common/log_writer.h"
#include "common/string_pro.h"

#include <algorithm>
#include <filesystem>

namespace fs = std::filesystem;

namespace
{

constexpr size_t kMaximumListSize = 262144;

// Fills a record from the lines of one block.
class InputDevice
{
public:
    explicit InputDevice(const std::string &block)
    {
        std::vector<std::string> lines;
        CStringPro::SplitString(block, "\n", lines, false);
        for (const std::string &line : lines)
            if (line.size() >= 3)
                ReadLine(line[0], line.substr(3));
    }
    const tagDeviceInfo &Record() const { return m_record; }

private:
    void ReadLine(char kind, const std::string &body)
    {
        if (kind == 'I') {
            std::vector<std::string> parts;
            CStringPro::SplitString(body, " ", parts, false);
            for (const std::string &part : parts) {
                TakeValue(part, "Vendor", m_record.m_strVid);
                TakeValue(part, "Product", m_record.m_strPid);
                TakeValue(part, "Version", m_record.m_strVersion);
            }
        } else if (kind == 'P') {
            TakeValue(body, "Phys", m_record.m_strHardID);
        } else if (kind == 'S') {
            TakeValue(body, "Sysfs", m_record.m_strSysfs);
        } else if (kind == 'N' && TakeValue(body, "Name", m_record.m_strDeviceName)) {
            std::string &name = m_record.m_strDeviceName;
            name = CStringPro::RemoveFromString(name, "\"", 4);
            m_record.m_strDeviceDesc = m_record.m_strDisplayName = m_record.m_strFriendlyName =
                name;
        }
    }

    // From "key=value", with one "=" only.
    static bool TakeValue(const std::string &text, const std::string &key, std::string &value)
    {
        std::vector<std::string> pieces;
        if (CStringPro::SplitString(text, "=", pieces, true) != 2 ||
            !CStringPro::CompareNoCase(pieces[0], key))
            return false;
        value = pieces[1];
        return true;
    }

    tagDeviceInfo m_record;
};

// Makes the record that of the camera behind this node.
void MarkAsCamera(tagDeviceInfo &record, const std::string &node)
{
    record.m_strDeviceClass = "v4l";
    record.m_strVersion = "index0";
    record.m_strPath = "/dev/" + node;
}

class Listing
{
public:
    explicit Listing(const std::string &root) : m_root(root) {}

    void AddInputDevices(const std::string &list)
    {
        std::vector<std::string> blocks;
        CStringPro::SplitString(list, "\n\n", blocks, false);
        if (blocks.empty())
            Log("no devices.");
        for (const std::string &block : blocks) {
            Log("------>strDevice = " + block + "\r\n");
            tagDeviceInfo record = InputDevice(block).Record();
            // A camera's button belongs to the USB interface that also has the picture node.
            const size_t end = record.m_strSysfs.find("/input/");
            const std::string node = end == std::string::npos
                                         ? std::string()
                                         : FindPictureNode(record.m_strSysfs.substr(0, end));
            if (!node.empty() && !HasPath("/dev/" + node))
                MarkAsCamera(record, node);
            m_devices.push_back(record);
        }
    }

    // The kernel makes an input device only for cameras with a button.
    void AddOtherCameras()
    {
        const std::string folder = m_root + "/sys/class/video4linux/";
        for (const std::string &node : ListFolder(folder)) {
            if (HasPath("/dev/" + node) || !IsPictureNode(folder + node))
                continue;
            const std::string interface = InterfaceOf(folder + node);
            tagDeviceInfo record;
            record.m_strVid = ReadAttribute(m_root + interface + "/../idVendor");
            record.m_strPid = ReadAttribute(m_root + interface + "/../idProduct");
            if (interface.empty() || record.m_strVid.empty() || record.m_strPid.empty())
                continue; // not on USB
            record.m_strDeviceName = ReadAttribute(folder + node + "/name");
            record.m_strDeviceDesc = record.m_strDisplayName = record.m_strFriendlyName =
                record.m_strDeviceName;
            record.m_strSysfs = interface + "/video4linux/" + node;
            MarkAsCamera(record, node);
            m_devices.push_back(record);
        }
    }

    void AddOtherUsbDevices()
    {
        const std::string folder = m_root + "/sys/bus/usb/devices/";
        for (const std::string &name : ListFolder(folder)) {
            tagDeviceInfo record;
            record.m_strVid = ReadAttribute(folder + name + "/idVendor");
            record.m_strPid = ReadAttribute(folder + name + "/idProduct");
            for (const char *attribute : {"/product", "/manufacturer", "/serial"})
                if (record.m_strDeviceName.empty())
                    record.m_strDeviceName = ReadAttribute(folder + name + attribute);
            if (record.m_strVid.empty() || record.m_strPid.empty() ||
                record.m_strDeviceName.empty() || HasIds(record))
                continue;
            record.m_strDeviceDesc = record.m_strFriendlyName = record.m_strDeviceName;
            record.m_strDeviceClass = "usb";
            m_devices.push_back(record);
        }
    }

    std::vector<tagDeviceInfo> Take() { return std::move(m_devices); }

private:
    static void Log(const std::string &text)
    {
        CLogWriter::GetInstance()->WriteLogWithFuncNameA("EnumDevices", __LINE__, text.c_str());
    }

    // A camera may have further nodes, such as one for metadata; the first one has the picture.
    static bool IsPictureNode(const std::string &nodeFolder)
    {
        const std::string index = ReadAttribute(nodeFolder + "/index");
        return index.empty() || index == "0";
    }

    // `interface` is a path below /sys, as the kernel gives it: without "/sys".
    std::string FindPictureNode(const std::string &interface) const
    {
        const std::string folder = m_root + "/sys" + interface + "/video4linux/";
        for (const std::string &node : ListFolder(folder))
            if (IsPictureNode(folder + node))
                return node;
        return std::string();
    }

    // The USB interface behind /sys/class/video4linux/videoN; empty for other things.
    static std::string InterfaceOf(const std::string &nodeLink)
    {
        std::error_code error;
        const std::string target = fs::read_symlink(nodeLink, error);
        const size_t begin = target.find("/devices/");
        const size_t end = target.rfind("/video4linux/");
        if (error || begin == std::string::npos || end == std::string::npos || end <= begin)
            return std::string();
        return "/sys" + target.substr(begin, end - begin);
    }

    bool HasPath(const std::string &path) const
    {
        return std::any_of(m_devices.begin(), m_devices.end(),
                           [&](const tagDeviceInfo &device) { return device.m_strPath == path; });
    }

    bool HasIds(const tagDeviceInfo &record) const
    {
        std::vector<tagDeviceInfo> same;
        CCommonDevice::FilterDeviceByVIDPID(record.m_strVid, record.m_strPid, m_devices, same);
        return !same.empty();
    }

    const std::string m_root;
    std::vector<tagDeviceInfo> m_devices;
};

} // namespace

std::string ReadInputDeviceList(const std::string &root)
{
    std::string list(kMaximumListSize, '\0');
    CFilePro::LoadFile(root + "/proc/bus/input/devices", list.data(), list.size());
    return list.c_str(); // up to its end
}

std::vector<std::string> ListFolder(const std::string &folder)
{
    std::vector<std::string> names;
    std::error_code error;
    for (fs::directory_iterator entry(folder, error), end; !error && entry != end;
         entry.increment(error))
        names.push_back(entry->path().filename());
    std::sort(names.begin(), names.end(), [](const std::string &a, const std::string &b) {
        return a.size() != b.size() ? a.size() < b.size() : a < b;
    });
    return names;
}

std::string ReadAttribute(const std::string &path)
{
    char text[1025] = {};
    CFilePro::LoadFile(path, text, sizeof text - 1);
    return CStringPro::TrimString(text);
}

std::vector<tagDeviceInfo> ListDevices(const std::string &root, const std::string &inputDeviceList)
{
    Listing listing(root);
    listing.AddInputDevices(inputDeviceList);
    listing.AddOtherCameras();
    listing.AddOtherUsbDevices();
    return listing.Take();
}
