#include "didu/shared/library_version.h"

#include <cstdio>
#include <cstring>

uint32_t didu_fill_version(const char *library, char *buffer, size_t *length, uint32_t success,
                           uint32_t bufferTooSmall, uint32_t noLength)
{
    if (!length)
        return noLength;
    char text[256];
    snprintf(text, sizeof text, "%s|flavor=%s|git=%s|built=%s", library, "perf",
             didu_build_description, didu_build_time);
    const size_t capacity = *length;
    *length = strlen(text) + 1;
    if (!buffer)
        return success;
    if (capacity < *length)
        return bufferTooSmall;
    memcpy(buffer, text, *length);
    return success;
}
