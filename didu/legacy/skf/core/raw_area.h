#pragma once

#include "didu/shared/skf_records.h"

// The memory of some keys behind their files, as plain bytes. No program outside uses it.

ULONG SKF_GetCapacity(DEVHANDLE hDev, ULONG *pulCapacity, ULONG *pulPageSize);
// Ends early where the memory ends.
ULONG SKF_ReadData(DEVHANDLE hDev, ULONG ulPos, ULONG ulDataLen, BYTE *pbReadData,
                   ULONG *pulReadDataLen);
// What lies around the written bytes stays.
ULONG SKF_WriteData(DEVHANDLE hDev, ULONG ulPos, const BYTE *pbWriteData, ULONG ulWriteDataLen);
