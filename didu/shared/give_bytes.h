#pragma once

#include "didu/shared/secret_bytes.h"
#include "didu/shared/skf_failure.h"
#include "didu/shared/skf_records.h"

// Hands a caller of GM/T 0016 the length of what was asked for, and the data itself when there is a
// buffer that holds it.
inline void GiveBytes(const ByteView &data, void *buffer, ULONG *length)
{
    const bool fits = *length >= data.size;
    *length = static_cast<ULONG>(data.size);
    if (!buffer)
        return;
    Require(fits, SAR_BUFFER_TOO_SMALL);
    if (data.size > 0)
        memcpy(buffer, data.data, data.size);
}
