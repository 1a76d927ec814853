#include "didu/shared/skf_commands.h"
#include "didu/skf/connections.h"
#include "didu/skf/key_list.h"
#include "didu/skf/skf.h"
#include "didu/skf/target.h"

#include <cstring>
#include <vector>

namespace
{

constexpr size_t kLongestLabel = 32;
constexpr size_t kShortestDeviceInfo = 230; // without its reserved bytes
constexpr size_t kLongestRandom = 256;
constexpr size_t kLongestRawAnswer = 4160;

static_assert(sizeof(DEVINFO) == 294, "DEVINFO is the answer as the key sends it");

} // namespace

ULONG SKF_EnumDev(BOOL, LPSTR szNameList, ULONG *pulSize)
{
    if (!pulSize)
        return SAR_INVALIDPARAMERR;
    const KeyList keys;
    if (!keys.IsRead())
        return SAR_FAIL;
    std::string names;
    for (const msc_device_entry &key : keys)
        names.append(key.name).push_back('\0');
    names.push_back('\0');

    const ULONG room = *pulSize;
    *pulSize = static_cast<ULONG>(names.size());
    if (!szNameList)
        return SAR_OK;
    if (room < names.size())
        return SAR_BUFFER_TOO_SMALL;
    memcpy(szNameList, names.data(), names.size());
    return SAR_OK;
}

ULONG SKF_ConnectDev(const char *szName, DEVHANDLE *phDev)
{
    return szName && phDev ? ConnectKey(szName, *phDev) : uint32_t{SAR_INVALIDPARAMERR};
}

ULONG SKF_DisConnectDev(DEVHANDLE hDev)
{
    const Target device = Target::Device(hDev);
    if (!device.IsValid())
        return SAR_INVALIDHANDLEERR;
    device.Send(Command(skf_commands::kDisconnect));
    handle_destroy(hDev);
    CloseIfUnused(device.Transport());
    return SAR_OK;
}

ULONG SKF_GetDevState(const char *szDevName, ULONG *pulDevState)
{
    if (!szDevName || !pulDevState)
        return SAR_INVALIDPARAMERR;
    *pulDevState = KeyList().Find(szDevName) ? 1 : 0;
    return SAR_OK;
}

ULONG SKF_GetDevInfo(DEVHANDLE hDev, DEVINFO *pDevInfo)
{
    const Target device = Target::Device(hDev);
    if (!device.IsValid())
        return SAR_INVALIDHANDLEERR;
    if (!pDevInfo)
        return SAR_INVALIDPARAMERR;
    memset(pDevInfo, 0, sizeof *pDevInfo);
    uint8_t answer[sizeof(DEVINFO)];
    size_t length = sizeof answer;
    if (const uint32_t result = device.Send(Command(skf_commands::kDeviceInfo), answer, length))
        return result;
    if (length < kShortestDeviceInfo)
        return SAR_FAIL;
    memcpy(pDevInfo, answer, length == sizeof answer ? length : kShortestDeviceInfo);
    return SAR_OK;
}

ULONG SKF_SetLabel(DEVHANDLE hDev, const char *szLabel)
{
    const Target device = Target::Device(hDev);
    if (!device.IsValid())
        return SAR_INVALIDHANDLEERR;
    if (!szLabel)
        return SAR_INVALIDPARAMERR;
    if (strlen(szLabel) > kLongestLabel)
        return SAR_NAMELENERR;
    return device.Send(Command(skf_commands::kSetLabel).LongText(szLabel));
}

ULONG SKF_LockDev(DEVHANDLE hDev, ULONG ulTimeOut)
{
    const Target device = Target::Device(hDev);
    return device.IsValid() ? arb_lock_acquire(device.Transport(), ulTimeOut)
                            : uint32_t{SAR_INVALIDHANDLEERR};
}

ULONG SKF_UnlockDev(DEVHANDLE hDev)
{
    const Target device = Target::Device(hDev);
    return device.IsValid() ? arb_lock_release(device.Transport()) : uint32_t{SAR_INVALIDHANDLEERR};
}

ULONG SKF_GenRandom(DEVHANDLE hDev, BYTE *pbRandom, ULONG ulRandomLen)
{
    const Target device = Target::Device(hDev);
    if (!device.IsValid())
        return SAR_INVALIDHANDLEERR;
    if (!pbRandom || ulRandomLen == 0 || ulRandomLen > kLongestRandom)
        return SAR_INVALIDPARAMERR;
    uint8_t answer[kLongestRandom];
    const WipeAtEnd wipe(answer, sizeof answer); // it may become a key
    size_t length = ulRandomLen;
    if (const uint32_t result =
            device.Send(Command(skf_commands::kRandom).Number(ulRandomLen), answer, length))
        return result;
    if (length < ulRandomLen)
        return SAR_GENRANDERR;
    memcpy(pbRandom, answer, ulRandomLen);
    return SAR_OK;
}

ULONG SKF_Transmit(DEVHANDLE hDev, const BYTE *pbCommand, ULONG ulCommandLen, BYTE *pbData,
                   ULONG *pulDataLen)
{
    const Target device = Target::Device(hDev);
    if (!device.IsValid())
        return SAR_INVALIDHANDLEERR;
    if (!pbCommand || ulCommandLen == 0)
        return SAR_INVALIDPARAMERR;
    uint8_t answer[kLongestRawAnswer];
    const WipeAtEnd wipe(answer, sizeof answer);
    size_t length = sizeof answer;
    if (const uint32_t result = device.Send(
            Command(skf_commands::kTransmit, ulCommandLen).Bytes(pbCommand, ulCommandLen), answer,
            length))
        return result;
    if (!pulDataLen)
        return SAR_OK;
    const ULONG room = *pulDataLen;
    *pulDataLen = static_cast<ULONG>(length);
    if (!pbData)
        return SAR_OK;
    if (room < length)
        return SAR_BUFFER_TOO_SMALL;
    memcpy(pbData, answer, length);
    return SAR_OK;
}

ULONG SKF_DevAuth(DEVHANDLE hDev, const BYTE *pbAuthData, ULONG ulLen)
{
    const Target device = Target::Device(hDev);
    if (!device.IsValid())
        return SAR_INVALIDHANDLEERR;
    if (!pbAuthData || ulLen == 0)
        return SAR_INVALIDPARAMERR;
    return device.Send(Command(skf_commands::kAuthenticate, ulLen).Bytes(pbAuthData, ulLen));
}
