#pragma once

#include "didu/shared/secret_bytes.h"
#include "didu/shared/skf_records.h"

// /tmp/skflog.txt of the x86-64 set: which functions were called, with what numbers and names, and
// how they ended. Whatever could be a PIN, a key or somebody's text is told by its length alone.
// Only its owner can read the file; without one nothing is written and nobody notices.

void SKF_Log_SetInitLogData(); // begins; nothing is written before
void SKF_Log_Start(const char *name);
void SKF_Log_End(const char *name, ULONG result);
void SKF_Log_Err(const char *text, const char *source, int line);
void SKF_Log_Err_Detail(const char *text, ULONG code, const char *codeText);
void SKF_Log_Err_Ret(ULONG code, const char *source, int line);
void SKF_Log_Long(const char *name, unsigned long value);
void SKF_Log_String(const char *text);
void SKF_Log_String_Value(const char *name, const char *value);
// Data that nobody has to hide, behind a line with the label: in hexadecimal or as they are.
void SKF_Log_Hex_Detail(const char *label, const ByteView &data);
void SKF_Log_Asci_Detail(const char *label, const ByteView &data);

// One exchange with a key, whose content only shows in commands about files and the device.
void TraceExchange(const ByteView &command, unsigned long result, unsigned long status,
                   const ByteView &answer);

// What this thread traces while it lives is written at once: opening the file takes longer than
// most else.
class TraceTogether
{
public:
    TraceTogether();
    ~TraceTogether();
    TraceTogether(const TraceTogether &) = delete;
    TraceTogether &operator=(const TraceTogether &) = delete;
};
