#pragma once

#include "didu/shared/sar_codes.h"
#include "didu/shared/skf_records.h"

#include <cstddef>

// The library comes in two sets, which share every source file but one. That one tells how they
// differ, besides the functions that only one of them exports.
struct LibrarySet
{
    bool hasTrace;            // /tmp/skflog.txt
    bool hidesUnnumberedKeys; // keys without a number of their own share one, the first of them
    bool tellsMountPaths;
    bool knowsKeysByVendor; // USB devices of others are none of its business
    bool ciphersNeedTheKey; // also those that the host computes
    ULONG noExchangeKey;    // what SKF_ImportSessionKey says then
    size_t shortestPin;
    ULONG largestEccBuffer; // as the key's information has it
};

extern const LibrarySet g_librarySet;
