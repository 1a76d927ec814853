// Device type, default size and extra sizes of a camera: the device profile table is asked first,
// the built-in tables where it is missing or silent.

#include "capture/base/cipher_keys.h"
#include "capture/camera/device/v4l2_util.h"
#include "capture/camera/discovery/camera_log.h"
#include "capture/camera/discovery/hardware_tables.h"
#include "capture/camera/discovery/key_device_linux.h"
#include "capture/camera/profile/device_license_manager.h"
#include "common/file_pro.h"

#include <algorithm>
#include <linux/videodev2.h>

namespace
{

struct ProbedControl
{
    int id;
    const char *name; // in the profile table
};

const ProbedControl kSharpness = {V4L2_CID_SHARPNESS, "sharpness"};
const ProbedControl kOtherControls[] = {
    {V4L2_CID_BRIGHTNESS, "brightness"},
    {V4L2_CID_CONTRAST, "contrast"},
    {V4L2_CID_SATURATION, "saturation"},
    {V4L2_CID_HUE, "hue"},
    {V4L2_CID_AUTO_WHITE_BALANCE, "whiteBalance"},
    {V4L2_CID_GAMMA, "gamma"},
    {V4L2_CID_EXPOSURE, "exposure"},
    {V4L2_CID_GAIN, "gain"},
    {V4L2_CID_BACKLIGHT_COMPENSATION, "backlightCompensation"},
};

int Area(const tagResolution &size)
{
    return size.m_iWidth * size.m_iHeight;
}

// Keeps the solutions that this control fits too. True when exactly one is left.
bool Narrow(CDeviceLicenseManager &profile, const char *name, const ControlRange &range,
            std::vector<std::string> &candidates)
{
    tagHardwareSolutionParameter measured;
    measured.m_strControlName = name;
    measured.m_iMinimum = range.minimum;
    measured.m_iMaximum = range.maximum;
    measured.m_iDefault = range.defaultValue;
    measured.m_iStep = range.step;
    measured.m_iFlags = range.flags;
    return profile.SearchHardwareSolution(measured, candidates, candidates) &&
           candidates.size() == 1;
}

} // namespace

bool CKeyDeviceLinux::LoadLicense()
{
    if (m_bLicenseLoaded)
        return true;
    if (!m_pLicenseManager)
        m_pLicenseManager = std::make_unique<CDeviceLicenseManager>();
    m_bLicenseLoaded =
        m_pLicenseManager->LoadLicense(CFilePro::GetCurrentFolder() + "license.vd",
                                       ProfileFileKey()) == CDeviceLicenseManager::PROFILE_OK;
    return m_bLicenseLoaded;
}

int CKeyDeviceLinux::GetSolutionTypeFromName(std::string name)
{
    const int listed = m_pLicenseManager ? m_pLicenseManager->GetHardwareSolutionID(name) : -1;
    return listed != -1 ? listed : SolutionNumber(name);
}

bool CKeyDeviceLinux::GetSolutionTypeFromLicense(tagVideoDeviceInfo &info)
{
    if (!LoadLicense())
        return false;
    const char *const function = "GetSolutionTypeFromLicense";
    const char *const vid = info.m_strVid.c_str(), *const pid = info.m_strPid.c_str();
    std::vector<std::string> candidates;
    const auto settle = [&](int line) {
        info.m_iType = m_pLicenseManager->GetHardwareSolutionID(candidates.front());
        LOGOut("%s (%d), vid = %s, pid =  %s, type = %d.", function, line, vid, pid, info.m_iType);
        return true;
    };

    ControlRange range;
    if (V4l2Util::GetControlRange(info.m_strPath, kSharpness.id, range) &&
        Narrow(*m_pLicenseManager, kSharpness.name, range, candidates))
        return settle(2572);
    for (const ProbedControl &control : kOtherControls) {
        if (!V4l2Util::GetControlRange(info.m_strPath, control.id, range))
            continue;
        LOGOut("%s (%d), (%s : %s) : (%d, %d, %d, %d, %d, %d).", function, 2749, vid, pid,
               control.id, range.minimum, range.maximum, range.defaultValue, range.step,
               range.flags);
        if (Narrow(*m_pLicenseManager, control.name, range, candidates))
            return settle(2756);
        LOGOut("%s (%d), (%s : %s) : (%d, %d).", function, 2759, vid, pid, control.id,
               static_cast<int>(candidates.size()));
    }
    info.m_iType = -1;
    return false;
}

bool CKeyDeviceLinux::GetDOCDeviceType(tagVideoDeviceInfo &info)
{
    ControlRange sharpness, gain;
    if (GetSolutionTypeFromLicense(info) ||
        !V4l2Util::GetControlRange(info.m_strPath, kSharpness.id, sharpness))
        return true;
    const bool hasGain = V4l2Util::GetControlRange(info.m_strPath, V4L2_CID_GAIN, gain);
    const HardwareGuess guess =
        GuessDocumentHardware(sharpness.defaultValue, sharpness.maximum, hasGain);
    info.m_iType = guess.type.value_or(info.m_iType);
    return guess.known;
}

bool CKeyDeviceLinux::GetPORADVDeviceType(tagVideoDeviceInfo &info)
{
    ControlRange sharpness;
    if (GetSolutionTypeFromLicense(info) ||
        !V4l2Util::GetControlRange(info.m_strPath, kSharpness.id, sharpness))
        return true;
    const HardwareGuess guess = GuessPortraitHardware(sharpness.defaultValue, sharpness.maximum);
    info.m_iType = guess.type.value_or(info.m_iType);
    return guess.known;
}

bool CKeyDeviceLinux::GetDefaultValueFromLicense(tagVideoDeviceInfo &info)
{
    tagResolution size;
    if (!LoadLicense() ||
        !m_pLicenseManager->GetProductDefaultValue(info.m_strVid, info.m_strPid, size))
        return false;
    info.m_defaultResolution = size;
    return true;
}

void CKeyDeviceLinux::GetDefaultDocPara(tagVideoDeviceInfo &info)
{
    if (GetDefaultValueFromLicense(info))
        return;
    if (const tagResolution *size =
            DefaultDocumentSize(info.m_iType, info.m_strVid, info.m_strPid)) {
        info.m_defaultResolution.m_iWidth = size->m_iWidth;
        info.m_defaultResolution.m_iHeight = size->m_iHeight;
    }
    const bool hasDefaults =
        info.m_iType >= 0 && info.m_iType <= 11 && info.m_iType != 7 && info.m_iType != 8;
    if (hasDefaults &&
        (info.m_currentResolution.m_iWidth <= 0 || info.m_currentResolution.m_iHeight <= 0))
        info.m_currentResolution = info.m_defaultResolution;
}

void CKeyDeviceLinux::GetDefaultPorAdvPara(tagVideoDeviceInfo &info)
{
    if (GetDefaultValueFromLicense(info))
        return;
    if (const tagResolution *size = DefaultPortraitSize(info.m_iType)) {
        info.m_defaultResolution.m_iWidth = size->m_iWidth;
        info.m_defaultResolution.m_iHeight = size->m_iHeight;
    }
}

void CKeyDeviceLinux::AddFakeResolution(std::vector<tagResolution> &sizes, int width, int height,
                                        bool mark)
{
    const auto listed = std::find_if(sizes.begin(), sizes.end(), [&](const tagResolution &size) {
        return size.m_iWidth == width && size.m_iHeight == height;
    });
    if (listed == sizes.end())
        sizes.push_back({width, height, 0, false});
    else if (mark)
        listed->m_bLegal = false;
}

bool CKeyDeviceLinux::AddFakeResolutionFromLicense(std::vector<tagResolution> &sizes,
                                                   std::string vid, std::string pid)
{
    std::vector<tagResolution> extra;
    if (!LoadLicense() || !m_pLicenseManager->GetProductFakeResolutions(vid, pid, extra))
        return false;
    for (const tagResolution &size : extra)
        AddFakeResolution(sizes, size.m_iWidth, size.m_iHeight, true);
    return true;
}

void CKeyDeviceLinux::AddFakeDOCResolutions(int type, std::string vid, std::string pid,
                                            std::vector<tagResolution> &sizes)
{
    const ExtraSizes *extra = ExtraDocumentSizes(type, vid, pid);
    if (!extra)
        return;
    for (const tagResolution &size : extra->sizes)
        AddFakeResolution(sizes, size.m_iWidth, size.m_iHeight, extra->mark);
}

void CKeyDeviceLinux::ArrangeResolutions(std::vector<tagResolution> &sizes, bool biggestFirst)
{
    std::stable_sort(sizes.begin(), sizes.end(),
                     [=](const tagResolution &a, const tagResolution &b) {
                         return biggestFirst ? Area(a) > Area(b) : Area(a) < Area(b);
                     });
}
