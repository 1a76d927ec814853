#pragma once

#include <string>

// /tmp/DIduLog.txt. It tells what happened, never what was said: no more of a command than the four
// bytes that name it. Listing and connecting switch it on; any thread may write.

void DIdu_InitLog(const char *name);
void DIdu_DebugPrintStr(const char *tip, const char *value);
void DIdu_DebugPrintDWORD(const char *tip, unsigned long value);
void DIdu_DebugPrintHex(const char *tip, const unsigned char *data, unsigned long length);
void DIdu_DebugPrintOneStr(const char *tip);
void DIdu_DebugPrintNullLine(); // without a time
