#include "didu/legacy/hafs/export.h"
#include "didu/legacy/hafs/hafs.h"
#include "didu/legacy/hafs/log.h"
#include "didu/legacy/hafs/text.h"

#include <algorithm>
#include <cstring>

// What only the library for Linux has.

bool FillName(HAFS_ENTRY &entry, const std::u16string &name)
{
    if (name.size() >= HAFS_MAX_NAME)
        return false;
    memset(entry.szFullFileName, 0, sizeof entry.szFullFileName);
    name.copy(entry.szFullFileName, name.size());
    return true;
}

uint32_t HAFS_SetEnv(void *)
{
    return HAFS_SUCCESS;
}

uint32_t HAFS_SetPackageName(const char *name)
{
    HAFSFsInitLog("VADoRad");
    std::string plain = name ? name : "";
    std::replace_if(
        plain.begin(), plain.end(), [](unsigned char letter) { return letter < ' '; }, '?');
    HAFSFsDebugPrintStr("HAFS_SetPackageName", name ? plain.c_str() : nullptr);
    HAFSFsDebugPrintOneStr("No define ANDROID_DEF"); // only there the name has a use
    return HAFS_SUCCESS;
}

uint32_t HAFS_GetVersion(char *text, unsigned long *length)
{
    return Export("HAFS_GetVersion", [&] {
        const char version[] = "3.0.0.0";
        Require(length != nullptr, HAFS_INVALID_PARAMETER);
        const unsigned long room = *length, needed = sizeof version - 1;
        *length = needed;
        Require(!text || room >= needed, HAFS_BUFFER_TOO_SMALL);
        if (text)
            memcpy(text, version, std::min<unsigned long>(room, sizeof version));
    });
}
