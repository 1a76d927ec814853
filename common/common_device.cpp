#include "common/common_device.h"

#include "common/device_listing.h"
#include "common/file_descriptor.h"
#include "common/file_pro.h"
#include "common/log_writer.h"
#include "common/safe_file.h"
#include "common/string_pro.h"

#include <algorithm>
#include <fcntl.h>
#include <iterator>
#include <sys/stat.h>
#include <unistd.h>

namespace
{

using Field = std::string tagDeviceInfo::*;

auto FieldContains(Field field, const std::string &text)
{
    return [=](const tagDeviceInfo &device) {
        return CStringPro::Contains(device.*field, text, true);
    };
}

auto HasIds(const std::string &vid, const std::string &pid, const std::string &excludedVersion)
{
    return [=](const tagDeviceInfo &device) {
        const bool excluded = !excludedVersion.empty() &&
                              CStringPro::CompareNoCase(device.m_strVersion, excludedVersion);
        return !excluded && CStringPro::CompareNoCase(device.m_strVid, vid) &&
               CStringPro::CompareNoCase(device.m_strPid, pid);
    };
}

template <typename Matches>
bool Search(const std::vector<tagDeviceInfo> &devices, const Matches &matches)
{
    return std::any_of(devices.begin(), devices.end(), matches);
}

template <typename Matches>
void Filter(const std::vector<tagDeviceInfo> &input, std::vector<tagDeviceInfo> &output,
            const Matches &matches)
{
    std::vector<tagDeviceInfo> found; // input and output may be the same
    std::copy_if(input.begin(), input.end(), std::back_inserter(found), matches);
    output.swap(found);
}

// Leaves the kernel's list for people who look into a problem. The temporary folder is open to
// everybody, so the file goes only into a folder that is ours, and never through a link.
void SaveForPeople(const std::string &inputDeviceList)
{
    const std::string path = CFilePro::tempPath() + "LumiDesk";
    mkdir(path.c_str(), 0700);
    const FileDescriptor folder(
        open(path.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
    struct stat status;
    if (!folder.IsOpen() || fstat(folder, &status) != 0 || status.st_uid != geteuid() ||
        (status.st_mode & 022) != 0)
        return;
    const FileDescriptor file(
        openat(folder, "devices.txt", O_WRONLY | O_CREAT | O_TRUNC | O_NOFOLLOW | O_CLOEXEC, 0600));
    if (file.IsOpen())
        WriteAll(file, inputDeviceList.data(), inputDeviceList.size());
}

void Log(int line, const char *text)
{
    CLogWriter::GetInstance()->WriteLogWithFuncNameA("EnumDevices", line, text);
}

} // namespace

void CCommonDevice::EnumDevices()
{
    Log(__LINE__, "EnumDevices In");
    const std::string inputDeviceList = ReadInputDeviceList("");
    if (inputDeviceList.empty())
        Log(__LINE__, "open devices file failed, can not get devices informations.");
    else
        SaveForPeople(inputDeviceList);
    m_vecDevices = ListDevices("", inputDeviceList);
}

void CCommonDevice::GetDevices(std::vector<tagDeviceInfo> &devices) const
{
    devices = m_vecDevices;
}

bool CCommonDevice::SearchDeviceByVIDPID(std::string vid, std::string pid,
                                         std::string excludedVersion) const
{
    return Search(m_vecDevices, HasIds(vid, pid, excludedVersion));
}

bool CCommonDevice::SearchDeviceByDeviceName(std::string text) const
{
    return Search(m_vecDevices, FieldContains(&tagDeviceInfo::m_strDeviceName, text));
}

bool CCommonDevice::SearchDeviceByDeviceClass(std::string text) const
{
    return Search(m_vecDevices, FieldContains(&tagDeviceInfo::m_strDeviceClass, text));
}

bool CCommonDevice::SearchDeviceByPath(std::string text) const
{
    return Search(m_vecDevices, FieldContains(&tagDeviceInfo::m_strPath, text));
}

bool CCommonDevice::GetComPortNumber(std::string, int &) const
{
    return false;
}

void CCommonDevice::FilterDeviceByHardID(std::string text, const std::vector<tagDeviceInfo> &input,
                                         std::vector<tagDeviceInfo> &output)
{
    Filter(input, output, FieldContains(&tagDeviceInfo::m_strHardID, text));
}

void CCommonDevice::FilterDeviceByDeviceName(std::string text,
                                             const std::vector<tagDeviceInfo> &input,
                                             std::vector<tagDeviceInfo> &output)
{
    Filter(input, output, FieldContains(&tagDeviceInfo::m_strDeviceName, text));
}

void CCommonDevice::FilterDeviceByPath(std::string text, const std::vector<tagDeviceInfo> &input,
                                       std::vector<tagDeviceInfo> &output)
{
    Filter(input, output, FieldContains(&tagDeviceInfo::m_strPath, text));
}

void CCommonDevice::FilterDeviceByDeviceClass(std::string text,
                                              const std::vector<tagDeviceInfo> &input,
                                              std::vector<tagDeviceInfo> &output)
{
    Filter(input, output, FieldContains(&tagDeviceInfo::m_strDeviceClass, text));
}

void CCommonDevice::FilterDeviceByVIDPID(std::string vid, std::string pid,
                                         const std::vector<tagDeviceInfo> &input,
                                         std::vector<tagDeviceInfo> &output,
                                         std::string excludedVersion)
{
    Filter(input, output, HasIds(vid, pid, excludedVersion));
}
