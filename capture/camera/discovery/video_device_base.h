#pragma once

#include "capture/camera/camera_records.h"

#include <memory>
#include <string>

// Finds the USB cameras of the machine and says which of them serves which kind.
//
// Find operations answer 0, -1999 (the camera has no usable size) or -2000 (no camera of the
// kind); AddExtra operations take the camera that the caller names: 0, or 1 when there is none.
class CVideoDeviceBase
{
public:
    // An enumerator for the whole process, made at the first call. Like any other it serves one
    // thread at a time.
    static std::shared_ptr<CVideoDeviceBase> GetInstance();

    virtual ~CVideoDeviceBase() = default;

    virtual int RefreshDevices() = 0; // number of cameras

    virtual int FindDOCDevice(tagVideoDeviceInfo &info) = 0;
    virtual int FindPORDevice(tagVideoDeviceInfo &info) = 0;
    virtual int FindADVDevice(tagVideoDeviceInfo &info) = 0;
    virtual int FindPORIRDevice(tagVideoDeviceInfo &info) = 0;
    virtual int FindADVIRDevice(tagVideoDeviceInfo &info) = 0;

    virtual int AddExtraDOCDevice(std::string vid, std::string pid, tagVideoDeviceInfo &info) = 0;
    virtual int AddExtraPORDevice(std::string vid, std::string pid, tagVideoDeviceInfo &info) = 0;
    virtual int AddExtraADVDevice(std::string vid, std::string pid, tagVideoDeviceInfo &info) = 0;
    virtual int AddExtraPORIRDevice(std::string vid, std::string pid, tagVideoDeviceInfo &info) = 0;
    virtual int AddExtraADVIRDevice(std::string vid, std::string pid, tagVideoDeviceInfo &info) = 0;

private:
    static std::shared_ptr<CVideoDeviceBase> pKeyDevice;
};
