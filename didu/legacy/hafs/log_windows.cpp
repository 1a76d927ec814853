#include "didu/legacy/hafs/export.h"
#include "didu/legacy/hafs/log.h"

void HAFSFsInitLog(const char *) {}
void HAFSFsDebugPrintStr(const char *, const char *) {}
void HAFSFsDebugPrintDWORD(const char *, unsigned long) {}
void HAFSFsDebugPrintHex(const char *, const unsigned char *, unsigned long) {}
void HAFSFsDebugPrintOneStr(const char *) {}
void HAFSFsDebugPrintNullLine() {}
void LogResult(const char *, uint32_t) {}
