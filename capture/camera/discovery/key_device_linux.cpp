#include "capture/camera/discovery/key_device_linux.h"

#include "capture/camera/device/v4l2_util.h"
#include "capture/camera/discovery/camera_kinds.h"
#include "capture/camera/discovery/camera_log.h"
#include "capture/camera/profile/device_license_manager.h"
#include "common/common_device.h"
#include "common/string_pro.h"

#include <linux/videodev2.h>

namespace
{

constexpr int kFound = 0;
constexpr int kNoUsableSize = -1999;
constexpr int kNotFound = -2000;
constexpr int kNoSuchCamera = 1;

} // namespace

std::shared_ptr<CVideoDeviceBase> CVideoDeviceBase::pKeyDevice;

std::shared_ptr<CVideoDeviceBase> CVideoDeviceBase::GetInstance()
{
    if (!pKeyDevice)
        pKeyDevice = std::make_shared<CKeyDeviceLinux>();
    return pKeyDevice;
}

CKeyDeviceLinux::CKeyDeviceLinux() = default;

CKeyDeviceLinux::~CKeyDeviceLinux() = default;

int CKeyDeviceLinux::RefreshDevices()
{
    CCommonDevice machine;
    machine.EnumDevices();
    std::vector<tagDeviceInfo> devices;
    machine.GetDevices(devices);
    CCommonDevice::FilterDeviceByDeviceClass("v4l", devices, devices);
    for (const tagDeviceInfo &device : devices) {
        if (!CStringPro::CompareNoCase(device.m_strVersion, "index0"))
            continue;
        tagVideoDeviceInfo camera;
        camera.m_strVid = device.m_strVid;
        camera.m_strPid = device.m_strPid;
        camera.m_strName = device.m_strDeviceName;
        camera.m_strPath = device.m_strPath;
        m_vecDevices.push_back(camera);
    }
    return static_cast<int>(m_vecDevices.size());
}

int CKeyDeviceLinux::FindDOCDevice(tagVideoDeviceInfo &info)
{
    return Find(kDocumentKind, info);
}

int CKeyDeviceLinux::FindPORDevice(tagVideoDeviceInfo &info)
{
    return Find(kPorKind, info);
}

int CKeyDeviceLinux::FindADVDevice(tagVideoDeviceInfo &info)
{
    return Find(kAdvKind, info);
}

int CKeyDeviceLinux::FindPORIRDevice(tagVideoDeviceInfo &info)
{
    return Find(kPorIrKind, info);
}

int CKeyDeviceLinux::FindADVIRDevice(tagVideoDeviceInfo &info)
{
    return Find(kAdvIrKind, info);
}

int CKeyDeviceLinux::AddExtraDOCDevice(std::string vid, std::string pid, tagVideoDeviceInfo &info)
{
    return AddExtra(kDocumentKind, vid, pid, info);
}

int CKeyDeviceLinux::AddExtraPORDevice(std::string vid, std::string pid, tagVideoDeviceInfo &info)
{
    return AddExtra(kPorKind, vid, pid, info);
}

int CKeyDeviceLinux::AddExtraADVDevice(std::string vid, std::string pid, tagVideoDeviceInfo &info)
{
    return AddExtra(kAdvKind, vid, pid, info);
}

int CKeyDeviceLinux::AddExtraPORIRDevice(std::string vid, std::string pid, tagVideoDeviceInfo &info)
{
    return AddExtra(kPorIrKind, vid, pid, info);
}

int CKeyDeviceLinux::AddExtraADVIRDevice(std::string vid, std::string pid, tagVideoDeviceInfo &info)
{
    return AddExtra(kAdvIrKind, vid, pid, info);
}

// The first camera of the kind is taken, also when it then turns out to have no usable size.
int CKeyDeviceLinux::Find(const CameraKind &kind, tagVideoDeviceInfo &info)
{
    if (m_vecDevices.empty())
        RefreshDevices();
    const tagVideoDeviceInfo *found = nullptr;
    for (const tagVideoDeviceInfo &device : m_vecDevices)
        if (IsOfKind(kind, device)) {
            found = &device;
            break;
        }
    if (!found)
        return kNotFound;

    info = *found;
    const bool settled = kind.isDocument ? GetDOCDeviceType(info) : GetPORADVDeviceType(info);
    if (!settled || info.m_iType <= 0)
        info.m_iType = kind.defaultType;
    if (kind.isDocument)
        LOGOut("%s (%d), m_strPath == %s.", "FindDOCDevice", 454, info.m_strPath.c_str());

    ReadSizes(info, [&](std::vector<tagResolution> &sizes) {
        if (!AddFakeResolutionFromLicense(sizes, info.m_strVid, info.m_strPid) && kind.isDocument)
            AddFakeDOCResolutions(info.m_iType, info.m_strVid, info.m_strPid, sizes);
    });
    if (info.m_vecMjpgResolutions.empty() && info.m_vecYuyvResolutions.empty()) {
        if (kind.isDocument)
            LOGOut("%s (%d), errID == %d.", "FindDOCDevice", 475, kNoUsableSize);
        return kNoUsableSize;
    }
    if (kind.isDocument)
        GetDefaultDocPara(info);
    else
        GetDefaultPorAdvPara(info);
    info.m_iVideoType = info.m_vecMjpgResolutions.empty() ? VIDEO_TYPE_YUYV : VIDEO_TYPE_MJPG;
    return kFound;
}

bool CKeyDeviceLinux::IsOfKind(const CameraKind &kind, const tagVideoDeviceInfo &device)
{
    if (kind.isDocument && IsExcludedDocumentCamera(device.m_strVid, device.m_strPid)) {
        LOGOut("------>%s (%d): the very device.", "FindDOCDevice", 402);
        return false;
    }
    if (LoadLicense()) {
        // The profile hides every camera that it doesn't list.
        std::string profileName;
        if (!m_pLicenseManager->GetProductType(device.m_strVid, device.m_strPid, profileName))
            return false;
        if (profileName == kind.profileName)
            return true;
    }
    return kind.Has(device.m_strVid, device.m_strPid);
}

// Sizes in both formats, each list completed by the caller and put in order.
void CKeyDeviceLinux::ReadSizes(tagVideoDeviceInfo &info,
                                const std::function<void(std::vector<tagResolution> &)> &complete)
{
    const auto read = [&](std::vector<tagResolution> &sizes, uint32_t pixelFormat) {
        if (!V4l2Util::EnumFrameSizes(info.m_strPath, sizes, pixelFormat))
            return;
        complete(sizes);
        ArrangeResolutions(sizes, true);
    };
    read(info.m_vecMjpgResolutions, V4L2_PIX_FMT_MJPEG);
    read(info.m_vecYuyvResolutions, V4L2_PIX_FMT_YUYV);
}

int CKeyDeviceLinux::AddExtra(const CameraKind &kind, const std::string &vid,
                              const std::string &pid, tagVideoDeviceInfo &info)
{
    if (m_vecDevices.empty())
        RefreshDevices();
    for (const tagVideoDeviceInfo &device : m_vecDevices) {
        if (!CStringPro::CompareNoCase(device.m_strVid, vid) ||
            !CStringPro::CompareNoCase(device.m_strPid, pid))
            continue;
        info = device;
        info.m_iType = kind.defaultType;
        ReadSizes(info, [&](std::vector<tagResolution> &sizes) {
            if (kind.isDocument)
                AddFakeDOCResolutions(info.m_iType, info.m_strVid, info.m_strPid, sizes);
        });
        const bool hasMjpg = !info.m_vecMjpgResolutions.empty();
        if (hasMjpg || !info.m_vecYuyvResolutions.empty()) {
            info.m_iVideoType = hasMjpg ? VIDEO_TYPE_MJPG : VIDEO_TYPE_YUYV;
            info.m_defaultResolution = info.m_currentResolution =
                (hasMjpg ? info.m_vecMjpgResolutions : info.m_vecYuyvResolutions).front();
            return kFound;
        }
        LOGOut("%s (%d), errID == %d.", kind.addExtraName, kind.addExtraLine, kNoUsableSize);
    }
    return kNoSuchCamera;
}
