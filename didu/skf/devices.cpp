/*
 * Answers the calls that concern a key as a whole: listing, connecting, state, information, label,
 * lock, random bytes, raw commands and authentication. Each body runs inside SkfResultOf, whose
 * value the caller gets. A call with a handle first resolves it to a Target and only then checks
 * its other arguments, so a bad handle is reported before a bad pointer. The Target then sends a
 * Command, or lends its transport to the lock. Listing and state need no handle and go by a
 * KeyList made for that one call.
 */
#include "didu/shared/give_bytes.h"
#include "didu/shared/skf_commands.h"
#include "didu/skf/connections.h"
#include "didu/skf/key_list.h"
#include "didu/skf/skf.h"
#include "didu/skf/target.h"

#include <cstring>
#include <string>

namespace
{

constexpr size_t kLongestLabel = 32;
// DEVINFO has 294 bytes, so the reserved ones are the last 64.
constexpr size_t kShortestDeviceInfo = 230; // without its reserved bytes
constexpr size_t kLongestRandom = 256;
constexpr size_t kLongestRawAnswer = 4160;

static_assert(sizeof(DEVINFO) == 294, "DEVINFO is the answer as the key sends it");

} // namespace

ULONG SKF_EnumDev(BOOL, LPSTR szNameList, ULONG *pulSize)
{
    return SkfResultOf([&] {
        Require(pulSize);
        const KeyList keys;
        Require(keys.IsRead(), SAR_FAIL);
        std::string names;
        // Each name keeps its own zero and one more ends the list: keys "A" and "B" give A, 0, B,
        // 0, 0, five bytes in all. Without keys the list is a single zero.
        for (const msc_device_entry &key : keys)
            names.append(key.name).push_back('\0');
        names.push_back('\0');
        GiveBytes({names.data(), names.size()}, szNameList, pulSize);
    });
}

ULONG SKF_ConnectDev(const char *szName, DEVHANDLE *phDev)
{
    return SkfResultOf([&] {
        Require(szName && phDev);
        *phDev = ConnectKey(szName);
    });
}

ULONG SKF_DisConnectDev(DEVHANDLE hDev)
{
    return SkfResultOf([&] {
        const Target device = Target::Device(hDev);
        size_t none = 0;
        // The outcome is not looked at, so a refusal by the key does not keep the handle alive.
        device.TrySend(Command(skf_commands::kDisconnect), nullptr, none);
        handle_destroy(hDev);
        // The target was resolved before the handle went, so it can still name the transport here.
        CloseIfUnused(device.Transport());
    });
}

ULONG SKF_GetDevState(const char *szDevName, ULONG *pulDevState)
{
    return SkfResultOf([&] {
        Require(szDevName && pulDevState);
        *pulDevState = KeyList().Find(szDevName) ? 1 : 0;
    });
}

ULONG SKF_GetDevInfo(DEVHANDLE hDev, DEVINFO *pDevInfo)
{
    return SkfResultOf([&] {
        const Target device = Target::Device(hDev);
        Require(pDevInfo);
        // A failed command therefore leaves zeros, and a short answer leaves the reserved bytes
        // zero.
        memset(pDevInfo, 0, sizeof *pDevInfo);
        uint8_t answer[sizeof(DEVINFO)];
        size_t length = sizeof answer;
        device.Send(Command(skf_commands::kDeviceInfo), answer, length);
        Require(length >= kShortestDeviceInfo, SAR_FAIL);
        // Reserved bytes are taken whole or not at all: of an answer of 250 bytes only 230 are
        // copied.
        memcpy(pDevInfo, answer, length == sizeof answer ? length : kShortestDeviceInfo);
    });
}

ULONG SKF_SetLabel(DEVHANDLE hDev, const char *szLabel)
{
    return SkfResultOf([&] {
        const Target device = Target::Device(hDev);
        Require(szLabel);
        Require(strlen(szLabel) <= kLongestLabel, SAR_NAMELENERR);
        device.Send(Command(skf_commands::kSetLabel).LongText(szLabel));
    });
}

ULONG SKF_LockDev(DEVHANDLE hDev, ULONG ulTimeOut)
{
    return SkfResultOf(
        [&] { Check(arb_lock_acquire(Target::Device(hDev).Transport(), ulTimeOut)); });
}

ULONG SKF_UnlockDev(DEVHANDLE hDev)
{
    return SkfResultOf([&] { Check(arb_lock_release(Target::Device(hDev).Transport())); });
}

ULONG SKF_GenRandom(DEVHANDLE hDev, BYTE *pbRandom, ULONG ulRandomLen)
{
    return SkfResultOf([&] {
        const Target device = Target::Device(hDev);
        Require(pbRandom && ulRandomLen > 0 && ulRandomLen <= kLongestRandom);
        uint8_t answer[kLongestRandom];
        const WipeAtEnd wipe(answer, sizeof answer); // it may become a key
        size_t length = ulRandomLen;
        device.Send(Command(skf_commands::kRandom).Number(ulRandomLen), answer, length);
        // Nothing reaches the caller unless the full amount came.
        Require(length >= ulRandomLen, SAR_GENRANDERR);
        memcpy(pbRandom, answer, ulRandomLen);
    });
}

ULONG SKF_Transmit(DEVHANDLE hDev, const BYTE *pbCommand, ULONG ulCommandLen, BYTE *pbData,
                   ULONG *pulDataLen)
{
    return SkfResultOf([&] {
        const Target device = Target::Device(hDev);
        Require(pbCommand && ulCommandLen > 0);
        uint8_t answer[kLongestRawAnswer];
        const WipeAtEnd wipe(answer, sizeof answer);
        size_t length = sizeof answer;
        device.Send(Command(skf_commands::kTransmit, ulCommandLen).Bytes(pbCommand, ulCommandLen),
                    answer, length);
        // Without a length pointer the command is still carried out and its answer dropped.
        if (pulDataLen)
            GiveBytes({answer, length}, pbData, pulDataLen);
    });
}

ULONG SKF_DevAuth(DEVHANDLE hDev, const BYTE *pbAuthData, ULONG ulLen)
{
    return SkfResultOf([&] {
        const Target device = Target::Device(hDev);
        Require(pbAuthData && ulLen > 0);
        device.Send(Command(skf_commands::kAuthenticate, ulLen).Bytes(pbAuthData, ulLen));
    });
}
