#pragma once

#include "capture/camera/discovery/video_device_base.h"

#include <functional>
#include <memory>
#include <vector>

class CDeviceLicenseManager;
struct CameraKind;

// The cameras of a Linux machine. One object serves one device check on one thread: RefreshDevices
// fills the list, the Find operations read it. The device profile table decides first; the
// built-in tables decide where there is none.
class CKeyDeviceLinux : public CVideoDeviceBase
{
public:
    CKeyDeviceLinux();
    ~CKeyDeviceLinux() override;

    int RefreshDevices() override;
    // The same from the kernel's video devices alone, without their names: the number of cameras,
    // -1995 when there is none, or -1996 or -2000 when the kernel's list is missing or empty.
    int RefreshDevicesBy_sys_class_video4linux();
    // From a text such as "usb:v1E4Ep0110d0100..."; false leaves the record as it was.
    static bool GetVidPidByModaliasFile(std::string path, tagVideoDeviceInfo &info);

    int FindDOCDevice(tagVideoDeviceInfo &info) override;
    int FindPORDevice(tagVideoDeviceInfo &info) override;
    int FindADVDevice(tagVideoDeviceInfo &info) override;
    int FindPORIRDevice(tagVideoDeviceInfo &info) override;
    int FindADVIRDevice(tagVideoDeviceInfo &info) override;

    int AddExtraDOCDevice(std::string vid, std::string pid, tagVideoDeviceInfo &info) override;
    int AddExtraPORDevice(std::string vid, std::string pid, tagVideoDeviceInfo &info) override;
    int AddExtraADVDevice(std::string vid, std::string pid, tagVideoDeviceInfo &info) override;
    int AddExtraPORIRDevice(std::string vid, std::string pid, tagVideoDeviceInfo &info) override;
    int AddExtraADVIRDevice(std::string vid, std::string pid, tagVideoDeviceInfo &info) override;

    const std::vector<tagVideoDeviceInfo> &Devices() const { return m_vecDevices; }

    // Device type, default size and extra sizes of a camera
    bool LoadLicense();
    int GetSolutionTypeFromName(std::string name);
    bool GetSolutionTypeFromLicense(tagVideoDeviceInfo &info);
    bool GetDOCDeviceType(tagVideoDeviceInfo &info);
    bool GetPORADVDeviceType(tagVideoDeviceInfo &info);
    bool GetDefaultValueFromLicense(tagVideoDeviceInfo &info);
    void GetDefaultDocPara(tagVideoDeviceInfo &info);
    void GetDefaultPorAdvPara(tagVideoDeviceInfo &info);
    // A listed size that the table names too loses its m_bLegal when mark is set.
    void AddFakeResolution(std::vector<tagResolution> &sizes, int width, int height, bool mark);
    bool AddFakeResolutionFromLicense(std::vector<tagResolution> &sizes, std::string vid,
                                      std::string pid);
    void AddFakeDOCResolutions(int type, std::string vid, std::string pid,
                               std::vector<tagResolution> &sizes);
    void ArrangeResolutions(std::vector<tagResolution> &sizes, bool biggestFirst);

private:
    int Find(const CameraKind &kind, tagVideoDeviceInfo &info);
    int AddExtra(const CameraKind &kind, const std::string &vid, const std::string &pid,
                 tagVideoDeviceInfo &info);
    bool IsOfKind(const CameraKind &kind, const tagVideoDeviceInfo &device);
    void ReadSizes(tagVideoDeviceInfo &info,
                   const std::function<void(std::vector<tagResolution> &)> &complete);

    std::vector<tagVideoDeviceInfo> m_vecDevices;
    std::unique_ptr<CDeviceLicenseManager> m_pLicenseManager;
    bool m_bLicenseLoaded = false;
};
