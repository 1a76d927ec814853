#include "didu/legacy/hafs/connections.h"
#include "didu/legacy/hafs/export.h"
#include "didu/legacy/hafs/hafs.h"
#include "didu/legacy/hafs/key_lock.h"
#include "didu/legacy/hafs/text.h"
#include "didu/legacy/transport/didu_sc.h"

#include <cstring>
#include <windows.h>

// What only the library for Windows has.

std::u16string UnitsOf(const char *text)
{
    const int length = MultiByteToWideChar(CP_ACP, MB_ERR_INVALID_CHARS, text, -1, nullptr, 0);
    Require(length > 0, HAFS_INVALID_PARAMETER);
    std::u16string units(static_cast<size_t>(length), u'\0');
    MultiByteToWideChar(CP_ACP, MB_ERR_INVALID_CHARS, text, -1,
                        reinterpret_cast<wchar_t *>(units.data()), length);
    units.pop_back();
    return units;
}

std::filesystem::path PathOf(const char *text)
{
    const std::u16string units = UnitsOf(text);
    return std::wstring(units.begin(), units.end());
}

bool FillName(HAFS_ENTRY &entry, const std::u16string &name)
{
    memset(entry.szFullFileName, 0, sizeof entry.szFullFileName);
    return WideCharToMultiByte(CP_ACP, 0, reinterpret_cast<const wchar_t *>(name.c_str()), -1,
                               entry.szFullFileName, sizeof entry.szFullFileName, nullptr,
                               nullptr) > 0;
}

uint32_t HAFS_TransmitEx(int device, uint8_t *command, unsigned long commandLength, uint8_t *answer,
                         unsigned long *answerLength)
{
    return Export("HAFS_TransmitEx", [&] {
        const Connection key = ConnectionOf(device);
        const KeyLock lock(key->szDevSN);
        Check(static_cast<uint32_t>(
            DIduSCTransmitEx(device, command, commandLength, kScNormal, answer, answerLength)));
    });
}

uint32_t HAFS_RegisterHWPNP(void)
{
    return HAFS_NOT_SUPPORTED;
}

uint32_t HAFS_UnregisterHWPNP(void)
{
    return HAFS_NOT_SUPPORTED;
}
