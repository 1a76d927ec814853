/*
 * Answers questions about a connected key and passes device commands on to it: its description,
 * label, lock, raw commands, device authentication, random bytes and mount paths. Most functions
 * check their arguments, build a DeviceCall from the handle and use its token for the ZNCrypt
 * commands. Locking and unlocking go to the device object itself instead. The helpers at the top
 * put together the serial number and hardware version for SKF_GetDevInfo, and tolerate a card that
 * doesn't answer some of their queries.
 */
#include "didu/legacy/skf/card/device_commands.h"
#include "didu/legacy/skf/card/hex_text.h"
#include "didu/legacy/skf/core/call.h"
#include "didu/legacy/skf/core/export.h"
#include "didu/legacy/skf/sets/library_set.h"

#include <cstring>

namespace
{

constexpr char kUsualName[] = "DUDAZI  MSCA";
constexpr size_t kLongestLabel = 31;
constexpr size_t kCustomSerial = 8, kLongestCustomSerial = 24; // in the product's
constexpr unsigned kNewerHardware = 0x7100;                    // bits of the card system's version

// Cuts the text to fit and ends it with a zero: of 40 characters, a field of 32 takes 31. Bytes
// after that zero keep what they had.
template <size_t Size>
void SetText(CHAR (&field)[Size], const std::string &text)
{
    field[text.copy(field, Size - 1)] = 0;
}

std::string SerialNumberOf(const Token &token)
{
    SecretBytes serial;
    // A failure here leaves the serial empty, which leads to the card's own number below.
    CardResultOf([&] { serial = ZNCryptGetProductSerial(token); });
    // Text from byte 8 on takes precedence. It ends at a zero, at the end of the data or after 24
    // characters, whichever comes first: of 20 bytes at most 12 are text.
    if (serial.size() > kCustomSerial && serial[kCustomSerial] != 0) {
        const ByteView custom = ByteView(serial).From(kCustomSerial);
        const auto *text = reinterpret_cast<const char *>(custom.data);
        return {text, strnlen(text, std::min(custom.size, kLongestCustomSerial))};
    }
    // Not wrapped like the query above, so if this one fails, too, the whole call fails.
    return HexToStrA(ZNCryptGetSerial(token));
}

VERSION HardwareVersionOf(const Token &token)
{
    unsigned version = 0; // IN_CheckFP
    CardResultOf([&] { version = ZNCryptGetCOSVersion(token); });
    PartitionSizes sizes;
    CardResultOf([&] { sizes = IN_GetPartitionSize(token); });
    VERSION hardware;
    // All bits of the mask have to be set; a larger number isn't enough. 0x7345 gives major 2,
    // while 0x7200 gives 1, since it lacks the bit 0x0100.
    hardware.major = (version & kNewerHardware) == kNewerHardware ? 2 : 1;
    // The minor number is a sum of flags: 1 for a secure area, 2 for a hidden one, 3 for both.
    hardware.minor = static_cast<BYTE>((sizes.secureArea ? 1 : 0) + (sizes.hiddenArea ? 2 : 0));
    return hardware;
}

} // namespace

ULONG SKF_GetDevInfo(DEVHANDLE hDev, DEVINFO *pDevInfo)
{
    return Export(__func__, {{"hDev", hDev}}, [&] {
        Require(hDev && pDevInfo);
        const DeviceCall call(hDev);
        const bool isUsual = call.device.szDevName.compare(0, strlen(kUsualName), kUsualName) == 0;
        // Starts from the caller's structure, so fields that aren't set below keep their contents.
        // It is written back only at the end, so a failed query leaves the caller's structure as
        // it was.
        DEVINFO info = *pDevInfo;
        info.Version = {1, 0};
        SetText(info.Label, ZNCryptGetLabel(call.token));
        SetText(info.Manufacturer, isUsual ? "DUDAzi" : "PathKey");
        SetText(info.Issuer, isUsual ? "DUDAzi" : "PathKey");
        // SetText doesn't clear what follows the text, so the whole field is zeroed first.
        memset(info.SerialNumber, 0, sizeof info.SerialNumber);
        SetText(info.SerialNumber, SerialNumberOf(call.token));
        info.HWVersion = HardwareVersionOf(call.token);
        info.FirmwareVersion = {1, 0};
        info.AlgSymCap = 0x00000713;
        info.AlgAsymCap = 0x00030700;
        info.AlgHashCap = 0x00000007;
        info.DevAuthAlgId = SGD_SM4_ECB;
        info.TotalSpace = ZNCryptGetSCTotalSize(call.token);
        info.FreeSpace = ZNCryptGetSCFreeSize(call.token);
        info.MaxECCBufferSize = g_librarySet.largestEccBuffer;
        info.MaxBufferSize = 2000;
        *pDevInfo = info;
    });
}

ULONG SKF_SetLabel(DEVHANDLE hDev, const char *szLabel)
{
    return Export(__func__, {{"hDev", hDev}, Traced::Name("szLabel", szLabel)}, [&] {
        const std::string label = TakeText(szLabel, 1, kLongestLabel);
        const DeviceCall call(hDev);
        ZNCryptSetLabel(call.token, label);
    });
}

// Between these two nothing else is locked: others may use the key, unless they lock it, too.
ULONG SKF_LockDev(DEVHANDLE hDev, ULONG ulTimeOut)
{
    SKF_Log_SetInitLogData();
    return Export(__func__, {{"hDev", hDev}, {"ulTimeOut", ulTimeOut}}, [&] {
        // The shared pointer keeps the device object alive while Lock runs, even if the handle is
        // removed from the table meanwhile.
        const std::shared_ptr<SKF_DEV_HANDLE> device = Devices().Find(hDev);
        Require(device != nullptr);
        device->Lock();
    });
}

ULONG SKF_UnlockDev(DEVHANDLE hDev)
{
    return Export(__func__, {{"hDev", hDev}}, [&] {
        const std::shared_ptr<SKF_DEV_HANDLE> device = Devices().Find(hDev);
        Require(device != nullptr);
        device->Unlock();
    });
}

ULONG SKF_Transmit(DEVHANDLE hDev, const BYTE *pbCommand, ULONG ulCommandLen, BYTE *pbData,
                   ULONG *pulDataLen)
{
    return Export(__func__, {{"hDev", hDev}, {"ulCommandLen", ulCommandLen}}, [&] {
        Require(hDev && pbCommand && ulCommandLen > 0 && pulDataLen);
        const DeviceCall call(hDev);
        GiveBytes(call.token.TransmitEx(ByteView(pbCommand, ulCommandLen).Copy()), pbData,
                  pulDataLen);
    });
}

ULONG SKF_DevAuth(DEVHANDLE hDev, const BYTE *pbAuthData, ULONG ulLen)
{
    return Export(__func__, {{"hDev", hDev}, {"ulLen", ulLen}}, [&] {
        Require(hDev && pbAuthData && ulLen > 0);
        const DeviceCall call(hDev);
        try {
            ZNCryptKeyExternAuth(call.token, {pbAuthData, ulLen});
        } catch (const CardError &) {
            // After a failed authentication one more command goes to the card. Its result is
            // ignored, and the caller gets the error of the authentication.
            CardResultOf([&] { call.token.Transmit(Apdu(0x80E20901).Wanting(0)); });
            throw;
        }
    });
}

ULONG SKF_ChangeDevAuthKey(DEVHANDLE hDev, const BYTE *pbKeyValue, ULONG ulKeyLen)
{
    return Export(__func__, {{"hDev", hDev}, {"ulKeyLen", ulKeyLen}}, [&] {
        Require(hDev && pbKeyValue && ulKeyLen > 0);
        const DeviceCall call(hDev);
        ZNCryptWriteDefExternKey(call.token, {pbKeyValue, ulKeyLen});
    });
}

ULONG SKF_GenRandom(DEVHANDLE hDev, BYTE *pbRandom, ULONG ulRandomLen)
{
    return Export(__func__, {{"hDev", hDev}, {"ulRandomLen", ulRandomLen}}, [&] {
        const DeviceCall call(hDev);
        ZNCryptGenRandom(call.token, pbRandom, ulRandomLen);
    });
}

ULONG SKF_GetDevPath(DEVHANDLE hDev, LPSTR pszNAPath, LPSTR pszSAPath)
{
    return Export(__func__, {{"hDev", hDev}}, [&] {
        const DeviceCall call(hDev);
        // These start empty, so a library set that doesn't tell mount paths gives empty texts and
        // still succeeds. Either output may be null if it isn't wanted.
        char disc[256] = "", normalArea[256] = "", secureArea[256] = "";
        if (g_librarySet.tellsMountPaths)
            call.token.GetMountPaths(disc, normalArea, secureArea);
        if (pszNAPath)
            strcpy(pszNAPath, normalArea);
        if (pszSAPath)
            strcpy(pszSAPath, secureArea);
    });
}
