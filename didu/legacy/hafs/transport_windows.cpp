#include "didu/legacy/hafs/load_transport.h"

#include "didu/legacy/hafs/export.h"
#include "didu/legacy/transport/didu_sc.h"

#include <mutex>
#include <string>
#include <windows.h>

namespace
{

// The functions by their names; each has the type that the transport's header gives it.
struct Functions
{
    decltype(&DIduSCListDevs) listDevs = nullptr;
    decltype(&DIduSCConnectDev) connectDev = nullptr;
    decltype(&DIduSCDisconnectDev) disconnectDev = nullptr;
    decltype(&DIduSCResetCard) resetCard = nullptr;
    decltype(&DIduSCTransmit) transmit = nullptr;
    decltype(&DIduSCTransmitEx) transmitEx = nullptr;
    decltype(&DIduSCBeginTransaction) beginTransaction = nullptr;
    decltype(&DIduSCEndTransaction) endTransaction = nullptr;
    decltype(&DIduHAWriteData) writeData = nullptr;
    decltype(&DIduHAReadData) readData = nullptr;
};

std::mutex g_mutex;
Functions g_functions; // written once, under the mutex, before any key is connected

template <typename Function>
bool Find(HMODULE library, const char *name, Function &function)
{
    function = reinterpret_cast<Function>(reinterpret_cast<void *>(GetProcAddress(library, name)));
    return function != nullptr;
}

// The folder that this library was loaded from.
std::wstring OwnFolder()
{
    HMODULE self = nullptr;
    wchar_t path[MAX_PATH] = L"";
    GetModuleHandleExW(GET_MODULE_HANDLE_EX_FLAG_FROM_ADDRESS |
                           GET_MODULE_HANDLE_EX_FLAG_UNCHANGED_REFCOUNT,
                       reinterpret_cast<LPCWSTR>(&OwnFolder), &self);
    const DWORD length = GetModuleFileNameW(self, path, MAX_PATH);
    const std::wstring whole(path, length < MAX_PATH ? length : 0);
    return whole.substr(0, whole.rfind(L'\\') + 1);
}

template <typename Function, typename... Values>
unsigned long Call(Function function, Values... values)
{
    return function ? function(values...) : HAFS_UNKNOWN_ERROR;
}

} // namespace

void LoadTransport()
{
    const std::lock_guard<std::mutex> lock(g_mutex);
    if (g_functions.listDevs)
        return;
    const std::wstring folder = OwnFolder();
    const HMODULE library =
        folder.empty() ? nullptr : LoadLibraryW((folder + L"DIduSC.dll").c_str());
    Require(library != nullptr, HAFS_UNKNOWN_ERROR);
    Functions found;
    if (Find(library, "DIduSCListDevs", found.listDevs) &&
        Find(library, "DIduSCConnectDev", found.connectDev) &&
        Find(library, "DIduSCDisconnectDev", found.disconnectDev) &&
        Find(library, "DIduSCResetCard", found.resetCard) &&
        Find(library, "DIduSCTransmit", found.transmit) &&
        Find(library, "DIduSCTransmitEx", found.transmitEx) &&
        Find(library, "DIduSCBeginTransaction", found.beginTransaction) &&
        Find(library, "DIduSCEndTransaction", found.endTransaction) &&
        Find(library, "DIduHAWriteData", found.writeData) &&
        Find(library, "DIduHAReadData", found.readData)) {
        g_functions = found;
        return;
    }
    FreeLibrary(library);
    Fail(HAFS_UNKNOWN_ERROR);
}

unsigned long DIduSCListDevs(char *pszDrives, unsigned long *pulDrivesLen,
                             unsigned long *pulDriveNum)
{
    return Call(g_functions.listDevs, pszDrives, pulDrivesLen, pulDriveNum);
}

unsigned long DIduSCConnectDev(char *pszDevice, int *phDevice)
{
    return Call(g_functions.connectDev, pszDevice, phDevice);
}

unsigned long DIduSCDisconnectDev(int hDevice)
{
    return Call(g_functions.disconnectDev, hDevice);
}

unsigned long DIduSCTransmit(int hDevice, unsigned char *pbCommand, unsigned long ulCommandLen,
                             unsigned long ulTimeOutMode, unsigned char *pbOutData,
                             unsigned long *pulOutDataLen, unsigned long *pulCosStatus)
{
    return Call(g_functions.transmit, hDevice, pbCommand, ulCommandLen, ulTimeOutMode, pbOutData,
                pulOutDataLen, pulCosStatus);
}

unsigned long DIduSCTransmitEx(int hDevice, unsigned char *pbCommand, unsigned long ulCommandLen,
                               unsigned long ulTimeOutMode, unsigned char *pbOutData,
                               unsigned long *pulOutDataLen)
{
    return Call(g_functions.transmitEx, hDevice, pbCommand, ulCommandLen, ulTimeOutMode, pbOutData,
                pulOutDataLen);
}

unsigned long DIduSCBeginTransaction(int hDevice)
{
    return Call(g_functions.beginTransaction, hDevice);
}

unsigned long DIduSCEndTransaction(int hDevice)
{
    return Call(g_functions.endTransaction, hDevice);
}

unsigned long DIduHAReadData(int hDevice, unsigned long ulPageIndex, unsigned long ulReadLen,
                             unsigned char *pbOutData, unsigned long *pulOutDataLen)
{
    return Call(g_functions.readData, hDevice, ulPageIndex, ulReadLen, pbOutData, pulOutDataLen);
}

unsigned long DIduHAWriteData(int hDevice, unsigned long ulPageIndex, unsigned char *pbInData,
                              unsigned long ulInDataLen)
{
    return Call(g_functions.writeData, hDevice, ulPageIndex, pbInData, ulInDataLen);
}
