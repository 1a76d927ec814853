#include "didu/hafs/command_channel.h"
#include "didu/hafs/hafs.h"
#include "didu/shared/library_version.h"

#include <cstring>

const char *HAFS_GetErrorString(unsigned long code)
{
    switch (code) {
#define HAFS_RESULT_TEXT(name, value, text)                                                        \
    case name:                                                                                     \
        return text;
        HAFS_RESULTS(HAFS_RESULT_TEXT)
#undef HAFS_RESULT_TEXT
    default:
        return "Unknown HAFS error code";
    }
}

unsigned long HAFS_SetEnv(void *environment)
{
    debug_log_msg("HAFS", "SetEnv: pEnv=%p", environment);
    return HAFS_SUCCESS;
}

unsigned long HAFS_SetPackageName(const char *package)
{
    debug_log_msg("HAFS", "SetPackageName: pkg='%s'", package ? package : "");
    return HAFS_SUCCESS;
}

unsigned long HAFS_GetVersion(char *buffer, unsigned long *length)
{
    const char version[] = "1.0.0";
    if (!length)
        return hafs_flow_ret("GetVersion", HAFS_INVALID_PARAMETER);
    const unsigned long capacity = *length;
    *length = sizeof version;
    if (buffer && capacity < sizeof version)
        return hafs_flow_ret("GetVersion", HAFS_BUFFER_TOO_SMALL);
    if (buffer)
        memcpy(buffer, version, sizeof version);
    return hafs_flow_ret("GetVersion", HAFS_SUCCESS);
}

unsigned long HAFS_GetLibVersion(char *buffer, unsigned long *length)
{
    size_t size = length ? *length : 0;
    const unsigned long result =
        didu_fill_version("VaultFs", buffer, length ? &size : nullptr, HAFS_SUCCESS,
                          HAFS_BUFFER_TOO_SMALL, HAFS_INVALID_PARAMETER);
    if (length)
        *length = static_cast<unsigned long>(size);
    return hafs_flow_ret("GetLibVersion", result);
}
