// The cameras as the kernel's video devices show them.

#include "capture/camera/discovery/key_device_linux.h"
#include "common/device_listing.h"
#include "common/file_pro.h"

namespace
{

constexpr char kVideoDevices[] = "/sys/class/video4linux";
constexpr int kNoCamera = -1995;
constexpr int kNoList = -1996;
constexpr int kEmptyList = -2000;

} // namespace

int CKeyDeviceLinux::RefreshDevicesBy_sys_class_video4linux()
{
    m_vecDevices.clear();
    if (!CFilePro::exists(kVideoDevices))
        return kNoList;
    const std::vector<std::string> nodes = ListFolder(kVideoDevices);
    if (nodes.empty())
        return kEmptyList;

    for (const std::string &node : nodes) {
        const std::string folder = std::string(kVideoDevices) + "/" + node;
        const std::string index =
            ReadAttribute(folder + "/index"); // further nodes have no pictures
        tagVideoDeviceInfo camera;
        if ((index.empty() || index[0] == '0') &&
            GetVidPidByModaliasFile(folder + "/device/modalias", camera)) {
            camera.m_strPath = "/dev/" + node;
            m_vecDevices.push_back(camera);
        }
    }
    return m_vecDevices.empty() ? kNoCamera : static_cast<int>(m_vecDevices.size());
}

bool CKeyDeviceLinux::GetVidPidByModaliasFile(std::string path, tagVideoDeviceInfo &info)
{
    const std::string text = ReadAttribute(path);
    const size_t colon = text.find(':');
    if (text.size() <= 9 || colon == std::string::npos)
        return false;
    const size_t vid = text.find('v', colon), pid = text.find('p', colon);
    if (vid == std::string::npos || pid == std::string::npos)
        return false;
    info.m_strVid = text.substr(vid + 1, 4);
    info.m_strPid = text.substr(pid + 1, 4);
    return true;
}
