#pragma once

#include "didu/shared/failure.h"
#include "didu/shared/sar_codes.h"

// For the functions of GM/T 0016, most of whose conditions are about their arguments.

inline void Require(bool condition, const char *source = __builtin_FILE(),
                    int line = __builtin_LINE())
{
    Require(condition, SAR_INVALIDPARAMERR, source, line);
}

template <typename Work>
uint32_t SkfResultOf(Work work)
{
    return ResultOf(SAR_MEMORYERR, SAR_UNKNOWNERR, work);
}
