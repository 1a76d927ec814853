#pragma once

#include "didu/shared/sar_codes.h"
#include "didu/shared/skf_records.h"

// The SAR_ code for how a card function ended.
ULONG IN_ConvertErrCode(uint32_t cardCode);
ULONG IN_COSStateConvert(unsigned status); // for a card's bare status word

// What ends an exported function from within, with its SAR_ code.
struct Failure
{
    ULONG code;
};
[[noreturn]] void Fail(ULONG code, const char *source = __builtin_FILE(),
                       int line = __builtin_LINE());

inline void Require(bool condition, ULONG code = SAR_INVALIDPARAMERR,
                    const char *source = __builtin_FILE(), int line = __builtin_LINE())
{
    if (!condition)
        Fail(code, source, line);
}
