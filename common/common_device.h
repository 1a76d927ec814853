#pragma once

#include <string>
#include <vector>

// One device of the machine, as the kernel describes it.
struct tagDeviceInfo
{
    std::string m_strDeviceName;
    std::string m_strHardID;      // physical path, such as "usb-0000:00:14.0-3/button"
    std::string m_strDeviceClass; // "v4l" for cameras, "usb", or empty
    std::string m_strDeviceDesc;
    std::string m_strFriendlyName;
    std::string m_strDisplayName;
    std::string m_strPath;    // "/dev/video0" for cameras
    std::string m_strVid;     // four hexadecimal digits
    std::string m_strPid;     // four hexadecimal digits
    std::string m_strVersion; // "index0" for a camera's picture node
    std::string m_strSysfs;   // path below /sys
};

// Lists the devices: input devices in the kernel's order, cameras without one, then the USB
// devices that are not listed yet. The answers are those of the last EnumDevices. An object is
// used by one thread at a time.
class CCommonDevice
{
public:
    void EnumDevices();
    void GetDevices(std::vector<tagDeviceInfo> &devices) const;

    // "Contains" and "equals" ignore case. Records whose version equals excludedVersion don't
    // count, unless it is empty.
    bool SearchDeviceByVIDPID(std::string vid, std::string pid,
                              std::string excludedVersion = std::string()) const;
    bool SearchDeviceByDeviceName(std::string text) const;
    bool SearchDeviceByDeviceClass(std::string text) const;
    bool SearchDeviceByPath(std::string text) const;
    bool GetComPortNumber(std::string text, int &number) const; // always false

    // Input and output may be the same list.
    static void FilterDeviceByHardID(std::string text, const std::vector<tagDeviceInfo> &input,
                                     std::vector<tagDeviceInfo> &output);
    static void FilterDeviceByDeviceName(std::string text, const std::vector<tagDeviceInfo> &input,
                                         std::vector<tagDeviceInfo> &output);
    static void FilterDeviceByPath(std::string text, const std::vector<tagDeviceInfo> &input,
                                   std::vector<tagDeviceInfo> &output);
    static void FilterDeviceByDeviceClass(std::string text, const std::vector<tagDeviceInfo> &input,
                                          std::vector<tagDeviceInfo> &output);
    static void FilterDeviceByVIDPID(std::string vid, std::string pid,
                                     const std::vector<tagDeviceInfo> &input,
                                     std::vector<tagDeviceInfo> &output,
                                     std::string excludedVersion = std::string());

private:
    std::vector<tagDeviceInfo> m_vecDevices;
};
