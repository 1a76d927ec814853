#pragma once

#include "didu/shared/failure.h"
#include "didu/shared/hafs_codes.h"

void LogResult(const char *function, uint32_t code);

// Runs what an exported function does, and gives its result to the caller and the log.
template <typename Work>
uint32_t Export(const char *function, Work work)
{
    const uint32_t code = ResultOf(HAFS_OUT_OF_MEMORY, HAFS_UNKNOWN_ERROR, work);
    LogResult(function, code);
    return code;
}
