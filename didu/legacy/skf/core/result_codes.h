#pragma once

#include "didu/shared/skf_failure.h"
#include "didu/shared/skf_records.h"

// The SAR_ code for how a card function ended.
ULONG IN_ConvertErrCode(uint32_t cardCode);
ULONG IN_COSStateConvert(unsigned status); // for a card's bare status word
