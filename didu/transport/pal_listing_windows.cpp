#include "common/windows_text.h"
#include "didu/transport/pal.h"

#include <cfgmgr32.h>
#include <cstddef>
#include <initguid.h>
#include <setupapi.h>
#include <vector>
#include <winioctl.h>

namespace
{

// Disks are found by the interface that they offer.
class DiskList
{
public:
    DiskList()
        : m_list(SetupDiGetClassDevsW(&GUID_DEVINTERFACE_DISK, nullptr, nullptr,
                                      DIGCF_PRESENT | DIGCF_DEVICEINTERFACE))
    {
    }
    ~DiskList()
    {
        if (IsOpen())
            SetupDiDestroyDeviceInfoList(m_list);
    }
    DiskList(const DiskList &) = delete;
    DiskList &operator=(const DiskList &) = delete;

    bool IsOpen() const { return m_list != INVALID_HANDLE_VALUE; }

    // False behind the last disk.
    bool Get(DWORD index, std::wstring &path, DEVINST &device) const
    {
        SP_DEVICE_INTERFACE_DATA disk = {};
        disk.cbSize = sizeof disk;
        if (!SetupDiEnumDeviceInterfaces(m_list, nullptr, &GUID_DEVINTERFACE_DISK, index, &disk))
            return false;
        DWORD size = 0;
        SetupDiGetDeviceInterfaceDetailW(m_list, &disk, nullptr, 0, &size, nullptr);
        std::vector<uint8_t> memory(size + sizeof(SP_DEVICE_INTERFACE_DETAIL_DATA_W));
        auto *detail = reinterpret_cast<SP_DEVICE_INTERFACE_DETAIL_DATA_W *>(memory.data());
        detail->cbSize = sizeof *detail;
        SP_DEVINFO_DATA information = {};
        information.cbSize = sizeof information;
        path.clear();
        if (SetupDiGetDeviceInterfaceDetailW(m_list, &disk, detail, size, nullptr, &information)) {
            path = detail->DevicePath;
            device = information.DevInst;
        }
        return true;
    }

private:
    HDEVINFO m_list;
};

std::wstring IdOf(DEVINST device)
{
    wchar_t id[MAX_DEVICE_ID_LEN + 1] = L"";
    return CM_Get_Device_IDW(device, id, MAX_DEVICE_ID_LEN, 0) == CR_SUCCESS ? id : L"";
}

std::wstring LocationOf(DEVINST device)
{
    wchar_t location[256] = L"";
    ULONG size = sizeof location - sizeof *location;
    return CM_Get_DevNode_Registry_PropertyW(device, CM_DRP_LOCATION_INFORMATION, nullptr, location,
                                             &size, 0) == CR_SUCCESS
               ? location
               : L"";
}

} // namespace

bool ListUsbScsiDevices(std::vector<UsbScsiDevice> &devices)
{
    devices.clear();
    const DiskList disks;
    if (!disks.IsOpen())
        return false;
    std::wstring path;
    DEVINST disk = 0;
    for (DWORD i = 0; disks.Get(i, path, disk); ++i) {
        DEVINST usb = 0;
        if (path.empty() || CM_Get_Parent(&usb, disk, 0) != CR_SUCCESS)
            continue;
        // USB\VID_1234&PID_5678\SERIAL. A device without a serial number gets a text with an '&'.
        const std::wstring id = IdOf(usb);
        if (id.compare(0, 4, L"USB\\") != 0)
            continue;
        const std::wstring last = id.substr(id.rfind(L'\\') + 1);
        const bool hasSerial = last.find(L'&') == std::wstring::npos;
        const std::wstring location = LocationOf(usb);
        devices.push_back({Narrow(path), hasSerial ? Narrow(last) : "",
                           Narrow(location.empty() ? last : location)});
    }
    return true;
}
