#pragma once

#include <cstdint>

// /tmp/VADoRad0.txt, or the next number that is free for us. It tells which functions were called
// and how they ended, never what was read, written or proven. On Windows there is none.

void HAFSFsInitLog(const char *name); // once in a process
void HAFSFsDebugPrintStr(const char *tip, const char *value);
void HAFSFsDebugPrintDWORD(const char *tip, unsigned long value);
void HAFSFsDebugPrintHex(const char *tip, const unsigned char *data, unsigned long length);
void HAFSFsDebugPrintOneStr(const char *tip);
void HAFSFsDebugPrintNullLine(); // without a time
